const windowMs = 60_000;
const maxAsks = 60;
const maxNetworks = 10_000;

/** A stranger who tries out codes would find companies by guessing. */
export class AskLimit {
  readonly #asks = new Map<string, { since: number; count: number }>();

  allows(network: string, now = Date.now()): boolean {
    let asks = this.#asks.get(network);
    if (!asks || now - asks.since >= windowMs) {
      asks = { since: now, count: 0 };
      this.#asks.delete(network);
      this.#asks.set(network, asks);
      const [oldest] = this.#asks.keys();
      if (this.#asks.size > maxNetworks && oldest !== undefined) this.#asks.delete(oldest);
    }
    return ++asks.count <= maxAsks;
  }
}
