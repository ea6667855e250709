import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { McpTimeout, McpTransportError } from '../mcp-errors.ts';

const longestCallMs = 30 * minuteMs;

type Ending = 'timed out' | 'cancelled' | 'closed';

export interface RequestOptions {
  signal?: AbortSignal;
  timeoutMs: number;
  toolCall?: boolean;
}

/** One request under way, and what may end it before its answer. */
export class RunningRequest {
  ending?: Ending;
  readonly #controller = new AbortController();
  readonly #startedAt = performance.now();
  readonly #cancel = () => this.end('cancelled');
  #timer: unknown;

  constructor(private readonly options: RequestOptions) {
    options.signal?.addEventListener('abort', this.#cancel);
    this.#expireIn(options.timeoutMs);
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** A tool that tells of its progress gets its whole time again, though not for ever. */
  progressed(): void {
    const leftMs = this.#startedAt + longestCallMs - performance.now();
    if (this.options.toolCall && leftMs > 0) this.#expireIn(Math.min(this.options.timeoutMs, leftMs));
  }

  end(ending: Ending): void {
    this.ending ??= ending;
    this.#controller.abort();
  }

  /** Once it has its answer or has failed. */
  release(): void {
    unrefTimers.clear(this.#timer);
    this.options.signal?.removeEventListener('abort', this.#cancel);
  }

  /** What its caller hears after `end`. */
  failure(): Error {
    const { signal, toolCall: sent } = this.options;
    if (this.ending === 'timed out') return new McpTimeout(undefined, { sent });
    if (this.ending === 'closed') return new McpTransportError('The connection to the app was closed.', { sent });
    return cancelled(signal, sent);
  }

  #expireIn(ms: number): void {
    unrefTimers.clear(this.#timer);
    this.#timer = unrefTimers.set(() => this.end('timed out'), ms);
  }
}

export function cancelled(signal: AbortSignal | undefined, sent = false): Error {
  return signal?.reason instanceof Error ? signal.reason : new McpTransportError('The call was cancelled.', { sent });
}
