import { nextRound } from '../../../machine/next-round.ts';

export interface PendingChange {
  key: string;
  /** The key of the owned top-level entry. */
  segment: string;
  /** The path below the entry; none when anything in it may have changed. */
  parts?: string[];
}

interface Waiting {
  change: PendingChange;
  debounce: NodeJS.Timeout;
  deadline: NodeJS.Timeout;
}

const sliceMs = 10;

/**
 * Holds each change until its file has been quiet for `debounceMs`, but no longer than `maxWaitMs`. A folder that is
 * copied brings thousands at once: they are delivered in slices, so that everything else in the runtime goes on.
 */
export class PendingChanges {
  readonly #waiting = new Map<string, Waiting>();
  /** By key: those whose time has come. */
  readonly #due = new Map<string, PendingChange>();
  /** When the first delivery of this round of the event loop began. */
  #sliceFrom: number | undefined;

  constructor(
    private readonly debounceMs: number,
    private readonly maxWaitMs: number,
    private readonly deliver: (change: PendingChange) => void,
  ) {}

  add(change: PendingChange): void {
    const deliverAfter = (ms: number) =>
      setTimeout(() => {
        this.#remove(change.key);
        this.#due.set(change.key, change);
        this.#deliverDue();
      }, ms).unref();
    const earlier = this.#waiting.get(change.key);
    clearTimeout(earlier?.debounce);
    const deadline = earlier?.deadline ?? deliverAfter(this.maxWaitMs);
    this.#waiting.set(change.key, { change, deadline, debounce: deliverAfter(this.debounceMs) });
  }

  /** Settles when the entry's changes so far are delivered. */
  async flush(segment: string): Promise<void> {
    for (const [key, { change }] of this.#waiting) {
      if (change.segment !== segment) continue;
      this.#remove(key);
      this.#due.set(key, change);
    }
    this.#deliverDue();
    while ([...this.#due.values()].some((change) => change.segment === segment)) await nextRound();
  }

  /** Drops the changes of one entry, or all. */
  drop(segment?: string): void {
    for (const [key, { change }] of this.#waiting) {
      if (segment === undefined || change.segment === segment) this.#remove(key);
    }
    for (const [key, change] of this.#due) {
      if (segment === undefined || change.segment === segment) this.#due.delete(key);
    }
  }

  #deliverDue(): void {
    if (this.#sliceFrom === undefined) {
      this.#sliceFrom = performance.now();
      setImmediate(() => {
        this.#sliceFrom = undefined;
        if (this.#due.size > 0) this.#deliverDue();
      });
    }
    for (const [key, change] of this.#due) {
      if (performance.now() - this.#sliceFrom >= sliceMs) return;
      this.#due.delete(key);
      this.deliver(change);
    }
  }

  #remove(key: string): void {
    const waiting = this.#waiting.get(key);
    clearTimeout(waiting?.debounce);
    clearTimeout(waiting?.deadline);
    this.#waiting.delete(key);
  }
}
