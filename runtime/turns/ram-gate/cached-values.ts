/** Also true when there was no last time, or the clock went back. */
export function hasPassed(ms: number, since: number | undefined, now: number): boolean {
  return since === undefined || now < since || now - since >= ms;
}

export function cachedFor<T>(ms: number, now: () => number, read: () => T): () => T {
  let last: { at: number; value: T } | undefined;
  return () => {
    if (!last || hasPassed(ms, last.at, now())) last = { at: now(), value: read() };
    return last.value;
  };
}

/** Answers at once with the last reading, and takes a new one behind the scenes when that has grown old. */
export class BackgroundValue<T> {
  #value?: T;
  #startedAt?: number;
  #reading = false;

  constructor(
    private readonly intervalMs: number,
    private readonly now: () => number,
    private readonly read: () => Promise<T | undefined>,
  ) {}

  /** Nothing before the first reading and after a failed one. */
  get(): T | undefined {
    if (!this.#reading && hasPassed(this.intervalMs, this.#startedAt, this.now())) void this.#refresh();
    return this.#value;
  }

  async #refresh(): Promise<void> {
    this.#reading = true;
    this.#startedAt = this.now();
    this.#value = await this.read().catch(() => undefined);
    this.#reading = false;
  }
}
