import { OstrelError } from '../../../common/errors.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { Turn } from './turn.ts';

export const longestCallMs = 65 * minuteMs;
/** Engines give their processes 10 s to stop; a shutdown cannot wait that long. */
const releaseMs = 15 * secondMs;
const releaseAtShutdownMs = 3 * secondMs;

/** How long a model may be quiet. A local one can read a long prompt for minutes without a sign of life. */
export function stallMsOf({ outside }: Services): number {
  return Number(outside.env.OSTREL_STALL_MS) || 10 * minuteMs;
}

/** Keeps an engine from holding its lane for ever: cuts an attempt that has gone quiet, and lets go of one that does not stop. */
export class AttemptWatchdog {
  /** Aborted by the turn's stop, by a stall, and at the attempt's end. */
  readonly signal: AbortSignal;
  /** Resolves when the engine has had its time to stop. */
  readonly released: Promise<void>;
  quietMs?: number;
  readonly #cut = new AbortController();
  #timer?: NodeJS.Timeout;
  #allowedMs?: number;
  #ended = false;

  constructor(
    private readonly turn: Turn,
    private readonly stallMs: number,
  ) {
    this.signal = this.#cut.signal;
    this.released = new Promise((resolve) => {
      const release = () => this.#after(turn.cut === 'shutdown' ? releaseAtShutdownMs : releaseMs, resolve);
      this.signal.addEventListener('abort', release);
    });
    turn.signal.addEventListener('abort', () => this.#cut.abort(turn.signal.reason));
    turn.calls.onChange = () => this.touch();
    this.touch();
  }

  touch(): void {
    if (this.signal.aborted) return;
    const quietMs = this.turn.calls.any ? longestCallMs : this.stallMs;
    // A stream touches many times a second.
    if (quietMs === this.#allowedMs) {
      this.#timer?.refresh();
      return;
    }
    this.#allowedMs = quietMs;
    this.#after(quietMs, () => {
      this.quietMs = quietMs;
      const message = `The model was quiet for ${Math.ceil(quietMs / minuteMs)} min, so the attempt was cut.`;
      this.#cut.abort(new OstrelError('timeout', message, { details: { quietMs } }));
    });
  }

  /** Ends the attempt with this failure; the turn may go on elsewhere. */
  cut(error: OstrelError): void {
    this.#cut.abort(error);
  }

  end(): void {
    this.#ended = true;
    clearTimeout(this.#timer);
    this.#cut.abort(new OstrelError('cancelled', 'The run ended.'));
  }

  #after(ms: number, step: () => void): void {
    clearTimeout(this.#timer);
    if (!this.#ended) this.#timer = setTimeout(step, ms).unref();
  }
}
