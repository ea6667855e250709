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

/** Holds each change until its file has been quiet for `debounceMs`, but no longer than `maxWaitMs`. */
export class PendingChanges {
  readonly #waiting = new Map<string, Waiting>();

  constructor(
    private readonly debounceMs: number,
    private readonly maxWaitMs: number,
    private readonly deliver: (change: PendingChange) => void,
  ) {}

  add(change: PendingChange): void {
    const deliverAfter = (ms: number) =>
      setTimeout(() => {
        this.#remove(change.key);
        this.deliver(change);
      }, ms).unref();
    const earlier = this.#waiting.get(change.key);
    clearTimeout(earlier?.debounce);
    const deadline = earlier?.deadline ?? deliverAfter(this.maxWaitMs);
    this.#waiting.set(change.key, { change, deadline, debounce: deliverAfter(this.debounceMs) });
  }

  flush(segment: string): void {
    for (const [key, { change }] of this.#waiting) {
      if (change.segment !== segment) continue;
      this.#remove(key);
      this.deliver(change);
    }
  }

  /** Drops the changes of one entry, or all. */
  drop(segment?: string): void {
    for (const [key, { change }] of this.#waiting) {
      if (segment === undefined || change.segment === segment) this.#remove(key);
    }
  }

  #remove(key: string): void {
    const waiting = this.#waiting.get(key);
    clearTimeout(waiting?.debounce);
    clearTimeout(waiting?.deadline);
    this.#waiting.delete(key);
  }
}
