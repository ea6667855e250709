import { urlHost } from '../web-hosts.ts';

/** The sites that a browser may go to right now although the gate has not opened them, since its agent was let through. */
export class SitePasses {
  readonly #counts = new Map<string, number>();

  /** Counts until the returned function is called. */
  pass(url: string): () => void {
    const site = urlHost(url);
    if (!site) return () => {};
    this.#change(site, 1);
    let counts = true;
    return () => {
      if (counts) this.#change(site, -1);
      counts = false;
    };
  }

  sites(): string[] {
    return [...this.#counts.keys()];
  }

  #change(site: string, by: number): void {
    const count = (this.#counts.get(site) ?? 0) + by;
    if (count > 0) this.#counts.set(site, count);
    else this.#counts.delete(site);
  }
}
