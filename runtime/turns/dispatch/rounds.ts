interface Waiting {
  go(): void;
  isFirst: boolean;
}

/**
 * Each step of a turn that costs time gets a round of the event loop to itself, so that agents who wake together hold
 * up nobody. Those that a person waits for come first.
 */
export class Rounds {
  readonly #waiting: Waiting[] = [];

  /** What the caller does from here to its next wait is its step. Anything may have changed meanwhile. */
  next(isFirst: boolean): Promise<void> {
    if (this.#waiting.length === 0) this.#plan();
    return new Promise((go) => {
      const place = isFirst ? this.#waiting.findIndex((other) => !other.isFirst) : -1;
      this.#waiting.splice(place < 0 ? this.#waiting.length : place, 0, { go, isFirst });
    });
  }

  #plan(): void {
    setImmediate(() => {
      this.#waiting.shift()?.go();
      if (this.#waiting.length > 0) this.#plan();
    });
  }
}
