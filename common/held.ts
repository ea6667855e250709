/** What ends a held value. Time alone is always too late: the person has looked before. */
interface HeldUntil {
  /** Calls `end` at each event that says it has changed. */
  told: ((end: () => void) => unknown) | 'nobody tells';
  /** For what changes without a word. */
  maxAgeMs: number;
  now: () => number;
}

/**
 * A value read from somewhere else and kept for a while. What an answer contradicts is read once more: call nothing
 * gone, refused or free by the held value alone. A read that failed is not kept.
 */
export class Held<Value> {
  #kept?: { reading: Promise<Value>; at: number };

  constructor(
    private readonly read: () => Promise<Value>,
    private readonly until: HeldUntil,
  ) {
    if (until.told !== 'nobody tells') until.told(() => this.end());
  }

  /** To show it, or to begin with. */
  get(): Promise<Value> {
    return this.#young()?.reading ?? this.anew();
  }

  /** Before something is changed by it. */
  anew(): Promise<Value> {
    const reading = this.read();
    const kept = { reading, at: this.until.now() };
    this.#kept = kept;
    reading.catch(() => {
      if (this.#kept === kept) this.#kept = undefined;
    });
    return reading;
  }

  end(): void {
    this.#kept = undefined;
  }

  /** What isn't in the held value may have come since. */
  async find<Found>(look: (value: Value) => Found | undefined): Promise<Found | undefined> {
    const isHeld = this.#young() !== undefined;
    const found = look(await this.get());
    return found === undefined && isHeld ? look(await this.anew()) : found;
  }

  /** A refusal that `blamesIt` may only mean that the held value is old: then it is read, and tried once more. */
  async use<Result>(step: (value: Value) => Promise<Result>, blamesIt: (error: unknown) => boolean): Promise<Result> {
    const isHeld = this.#young() !== undefined;
    const value = await this.get();
    try {
      return await step(value);
    } catch (error) {
      if (!blamesIt(error)) throw error;
      this.end();
      if (!isHeld) throw error;
      return step(await this.anew());
    }
  }

  #young() {
    return this.#kept && this.until.now() - this.#kept.at < this.until.maxAgeMs ? this.#kept : undefined;
  }
}
