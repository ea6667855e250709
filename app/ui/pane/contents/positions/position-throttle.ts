/** Sends the first value of each key at once, and the last one always. */
export class PositionThrottle<Value> {
  readonly #waiting = new Map<string, Value | undefined>();

  constructor(
    private readonly send: (value: Value) => void,
    private readonly intervalMs = 300,
  ) {}

  put(key: string, value: Value): void {
    if (this.#waiting.has(key)) this.#waiting.set(key, value);
    else this.#sendNow(key, value);
  }

  #sendNow(key: string, value: Value): void {
    this.#waiting.set(key, undefined);
    this.send(value);
    setTimeout(() => {
      const next = this.#waiting.get(key);
      this.#waiting.delete(key);
      if (next !== undefined) this.#sendNow(key, next);
    }, this.intervalMs);
  }
}
