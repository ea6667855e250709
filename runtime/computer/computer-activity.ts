import { AsyncLocalStorage } from 'node:async_hooks';
import { dropUndefined } from '../../common/columns.ts';
import { OstrelError } from '../../common/errors.ts';
import { raceAbort } from '../../common/race-abort.ts';
import type { ComputerState } from '../../common/records/computer-state.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';

const place = ['computer', 'stop'] as const;
const lingerMs = 10_000;
const newsGapMs = 1000;

interface Doing extends Required<Pick<ComputerState, 'agent' | 'agentId' | 'summary'>> {
  fromDevice?: string;
  signal?: AbortSignal;
  /** It uses mouse and keys, and may be refused before: the person reads of it once it does. */
  acts?: boolean;
}

interface StoredStop {
  stopped?: boolean;
  at?: number;
  from?: string;
}

/** What agents do at this PC's screen, for the person to see, and the person's Stop. It holds over a restart. */
export class ComputerActivity {
  #state: ComputerState;
  /** Aborted while it is stopped. */
  #stopper = new AbortController();
  #calls = 0;
  /** Shows the call that an input belongs to. */
  readonly #shown = new AsyncLocalStorage<() => void>();
  #inputs = 0;
  #inputEnded = -Infinity;
  #linger?: NodeJS.Timeout;
  #news?: NodeJS.Timeout;
  #toldAt = -Infinity;

  constructor(
    private readonly services: Pick<Services, 'kv' | 'bus' | 'clock'>,
    /** Lets go of every button and key. */
    private readonly letGo: () => void,
  ) {
    const { stopped = false, at = 0, from } = services.kv.get<StoredStop>(...place) ?? {};
    this.#state = dropUndefined({ active: false, stopped, at, stoppedFrom: stopped ? from : undefined });
    if (stopped) this.#stopper.abort(stopRefusal());
  }

  get stopped(): boolean {
    return this.#state.stopped;
  }

  current(): ComputerState {
    return { ...this.#state };
  }

  /** Fails while it is stopped. */
  guard(): void {
    this.#stopper.signal.throwIfAborted();
  }

  /** One tool call, a looking one too. The signal aborts with the caller's and with Stop. */
  async run<T>({ signal, summary, acts, ...shown }: Doing, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    this.guard();
    let isShown = false;
    const show = () => {
      if (isShown) return;
      isShown = true;
      this.#calls++;
      clearTimeout(this.#linger);
      this.#change({ active: true, stopped: false, ...shown, summary: firstChars(summary, 160) });
    };
    if (!acts) show();
    try {
      return await this.#shown.run(show, () => this.#untilStop(signal, work));
    } finally {
      if (isShown) this.#calls--;
      if (isShown && this.#calls === 0 && this.#state.active)
        this.#linger = setTimeout(() => this.#rest(), lingerMs).unref();
    }
  }

  /** One input on its way to the desktop, whoever sends it. */
  async input<T>(signal: AbortSignal | undefined, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    this.guard();
    this.#shown.getStore()?.();
    this.#inputs++;
    try {
      return await this.#untilStop(signal, work);
    } finally {
      this.#inputs--;
      this.#inputEnded = performance.now();
    }
  }

  /** 0 while one is on its way. */
  msSinceInput(): number {
    return this.#inputs > 0 ? 0 : performance.now() - this.#inputEnded;
  }

  /** The person's Stop. `from`: the name of the device it was pressed on, when that is not this PC. */
  stop(from?: string): ComputerState {
    if (this.stopped) return this.current();
    this.#cut(stopRefusal());
    this.#change({ active: false, stopped: true, stoppedFrom: from }, true);
    this.#store({ stopped: true, from });
    return this.current();
  }

  resume(): ComputerState {
    if (!this.stopped) return this.current();
    this.#store({ stopped: false });
    this.#stopper = new AbortController();
    this.#change({ active: false, stopped: false }, true);
    return this.current();
  }

  /** Ends what agents do here now; the next call is welcome. */
  cut(): void {
    if (this.stopped) return;
    this.#cut(new OstrelError('cancelled', 'All agent work was stopped by the person.'));
    this.#stopper = new AbortController();
  }

  close(): void {
    clearTimeout(this.#linger);
    clearTimeout(this.#news);
  }

  #cut(why: OstrelError): void {
    const hadInput = this.#inputs > 0;
    this.#stopper.abort(why);
    if (hadInput) this.letGo();
  }

  async #untilStop<T>(signal: AbortSignal | undefined, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const stop = this.#stopper.signal;
    const either = signal ? AbortSignal.any([signal, stop]) : stop;
    try {
      return await raceAbort(either, work(either));
    } catch (error) {
      throw stop.aborted ? stop.reason : error;
    }
  }

  #store(stop: StoredStop): void {
    const { at } = this.#state;
    this.services.kv.set(...place, dropUndefined({ ...stop, at }), at);
  }

  #rest(): void {
    if (this.#calls === 0 && this.#state.active) this.#change({ active: false, stopped: false });
  }

  #change(state: Omit<ComputerState, 'at'>, atOnce = false): void {
    // A page takes no state that is older than the one it has.
    const at = Math.max(this.#state.at + 1, this.services.clock.now());
    this.#state = dropUndefined({ ...state, at });
    const early = atOnce ? 0 : this.#toldAt + newsGapMs - performance.now();
    if (early > 0) this.#news ??= setTimeout(() => this.#tell(), early).unref();
    else this.#tell();
  }

  #tell(): void {
    clearTimeout(this.#news);
    this.#news = undefined;
    this.#toldAt = performance.now();
    this.services.bus.emit('computer.activity', this.current());
  }
}

function stopRefusal(): OstrelError {
  const text =
    'Stopped by the person: computer use on this PC is paused until they press Resume. I tell the person and wait.';
  return new OstrelError('forbidden', text, { details: { stopped: true } });
}
