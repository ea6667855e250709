import { dropUndefined } from '../../../common/columns.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { hasPassed } from './cached-values.ts';
import {
  commitUsedPercent,
  figuresOf,
  inMebibytes,
  type RamReading,
  reservationPerTurn,
  shortageOf,
} from './ram-reading.ts';
import type { BigProgram, RamWaitReport, RamWaitState, Shortage } from './ram-report.ts';

export interface GatedTurn {
  runId: string;
  split?: { splitId: string; parentRunId: string };
  signal: AbortSignal;
}

export interface RamGateOptions {
  enabled(): boolean;
  /** Whether the split's parent waits for its parts. */
  waitingForSplit(splitId: string): boolean;
  read(): RamReading;
  /** The bytes of RAM that are to stay free. */
  headroom: number;
  /** Monotonic milliseconds. */
  now(): number;
  /** Gives the function that cancels it. */
  schedule(recheck: () => void, ms: number): () => void;
  /** Frees memory, and names what it closed. */
  relieve?(): Promise<string | undefined>;
  longWait(): void;
  apps(): BigProgram[] | undefined;
}

interface Waiter {
  turn: GatedTurn;
  at: number;
  /** How many reports of a long wait it has had. */
  told: number;
  report(report: RamWaitReport): void;
  settle(release?: () => void): void;
}

const reservationMs = 5_000;
const recheckMs = 3_000;
const reliefIntervalMs = minuteMs;
const longWaitMs = 5 * minuteMs;

/** Holds turns back while the PC is short of memory. One turn may always run, so work never stands still. */
export class RamGate {
  readonly #queue = new Set<Waiter>();
  readonly #admitted = new Map<string, { at: number; isPart: boolean }>();
  #last?: { reading: RamReading; short?: Shortage };
  #reliefAt?: number;
  #relieved?: string;
  #longWaitLogged = false;
  #cancelRecheck?: () => void;

  constructor(private readonly options: RamGateOptions) {}

  /** Gives the function that frees the turn's place, or nothing when the turn was aborted first. */
  acquire(turn: GatedTurn, report: Waiter['report']): Promise<(() => void) | undefined> {
    if (turn.signal.aborted) return Promise.resolve(undefined);
    const at = this.options.now();
    if (this.#queue.size === 0 && hasPassed(reliefIntervalMs, this.#reliefAt, at)) this.#relieved = undefined;
    return new Promise((resolve) => {
      const settle = (release?: () => void) => {
        this.#queue.delete(waiter);
        turn.signal.removeEventListener('abort', leave);
        resolve(release);
      };
      const leave = () => {
        settle();
        this.#pass();
      };
      const waiter: Waiter = { turn, at, told: 0, report, settle };
      turn.signal.addEventListener('abort', leave);
      this.#queue.add(waiter);
      const waitReport = this.#pass();
      if (waitReport && this.#queue.has(waiter)) tell(waiter, waitReport);
    });
  }

  /** Nothing while nobody waits. */
  state(): RamWaitState | undefined {
    const [oldest] = this.#queue;
    if (!oldest || !this.#last) return undefined;
    const { reading, short } = this.#last;
    const waitedMs = this.options.now() - oldest.at;
    return dropUndefined({
      waiting: this.#queue.size,
      waitedMs,
      ...figuresOf(reading, short),
      commitUsedPct: commitUsedPercent(reading),
      relieved: this.#relieved,
      apps: waitedMs >= longWaitMs ? this.options.apps() : undefined,
    });
  }

  /** Admits whoever may go, and gives the report for those who still wait. */
  #pass(): RamWaitReport | undefined {
    this.#cancelRecheck?.();
    const reading = this.#queue.size > 0 && this.options.enabled() ? this.options.read() : undefined;
    if (reading && this.#shortage(reading)) void this.#relieve();
    for (let next = this.#next(reading); next; next = this.#next(reading)) this.#admit(next);
    if (!reading || this.#queue.size === 0) {
      this.#longWaitLogged = false;
      this.#last = undefined;
      return undefined;
    }
    this.#cancelRecheck = this.options.schedule(() => this.#pass(), recheckMs);
    this.#last = { reading, short: this.#shortage(reading) };
    const report = {
      ...figuresOf(reading, this.#last.short),
      reservedMiB: inMebibytes(this.#reserved(reading)),
      targetMiB: inMebibytes(this.options.headroom),
    };
    this.#reportLongWaits(report);
    return report;
  }

  #next(reading: RamReading | undefined): Waiter | undefined {
    const waiters = [...this.#queue];
    if (!reading || this.#admitted.size === 0 || !this.#shortage(reading)) return waiters[0];
    // A parent that waits for its parts would hold its place for ever unless one of them gets through.
    if ([...this.#admitted.values()].some(({ isPart }) => isPart)) return undefined;
    return waiters.find(
      ({ turn: { split } }) =>
        split && this.#admitted.has(split.parentRunId) && this.options.waitingForSplit(split.splitId),
    );
  }

  #admit({ turn, settle }: Waiter): void {
    const place = { at: this.options.now(), isPart: turn.split !== undefined };
    this.#admitted.set(turn.runId, place);
    settle(() => {
      if (this.#admitted.get(turn.runId) !== place) return;
      this.#admitted.delete(turn.runId);
      this.#pass();
    });
  }

  #reserved(reading: RamReading): number {
    const now = this.options.now();
    return (
      [...this.#admitted.values()].filter(({ at }) => Math.abs(now - at) < reservationMs).length *
      reservationPerTurn(reading)
    );
  }

  #shortage(reading: RamReading): Shortage | undefined {
    return shortageOf(reading, this.#reserved(reading), this.options.headroom);
  }

  async #relieve(): Promise<void> {
    const { relieve, now } = this.options;
    if (!relieve || !hasPassed(reliefIntervalMs, this.#reliefAt, now())) return;
    this.#reliefAt = now();
    const closed = await relieve().catch(() => undefined);
    if (closed) this.#relieved = closed;
    if (this.#queue.size > 0) this.#pass();
  }

  #reportLongWaits(report: RamWaitReport): void {
    for (const waiter of this.#queue) {
      const waitedMs = this.options.now() - waiter.at;
      const spans = Math.floor(waitedMs / longWaitMs);
      // The list is read in the background: asking ahead of the report has it ready by then.
      const apps = waitedMs >= longWaitMs - minuteMs ? this.options.apps() : undefined;
      if (spans <= waiter.told) continue;
      waiter.told = spans;
      if (!this.#longWaitLogged) this.options.longWait();
      this.#longWaitLogged = true;
      tell(waiter, dropUndefined({ ...report, waitedMs, relieved: this.#relieved, apps }));
    }
  }
}

function tell(waiter: Waiter, report: RamWaitReport): void {
  try {
    waiter.report(report);
  } catch {
    // A turn that cannot show why it waits still waits.
  }
}
