const windowMs = 60_000;
const maxAskers = 10_000;

/** What somebody may ask in a minute: a stranger who tries out codes would find companies by guessing. */
export class AskLimit {
  readonly #asks = new Map<string, { since: number; count: number }>();

  constructor(private readonly most: number) {}

  allows(asker: string, now = Date.now()): boolean {
    let asks = this.#asks.get(asker);
    if (!asks || now - asks.since >= windowMs) {
      asks = { since: now, count: 0 };
      this.#asks.delete(asker);
      this.#asks.set(asker, asks);
      const [oldest] = this.#asks.keys();
      if (this.#asks.size > maxAskers && oldest !== undefined) this.#asks.delete(oldest);
    }
    return ++asks.count <= this.most;
  }
}
