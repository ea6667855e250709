/** The fewest that the runtime takes in one call from any caller of the page. */
const topicsPerCall = 40;

/** Counts the holders of each topic, since several views hear the same one without knowing of each other. */
export class HeldTopics {
  readonly #holders = new Map<string, number>();

  get all(): string[] {
    return [...this.#holders.keys()];
  }

  /** Gives the topics that nobody held before. */
  hold(topics: readonly string[]): string[] {
    return topics.filter((topic) => {
      const holders = this.#holders.get(topic) ?? 0;
      this.#holders.set(topic, holders + 1);
      return holders === 0;
    });
  }

  /** Gives the topics that nobody holds any more. */
  release(topics: readonly string[]): string[] {
    return topics.filter((topic) => {
      const holders = this.#holders.get(topic) ?? 0;
      if (holders > 1) this.#holders.set(topic, holders - 1);
      return holders === 1 && this.#holders.delete(topic);
    });
  }
}

export function topicBatches(topics: readonly string[]): string[][] {
  const count = Math.ceil(topics.length / topicsPerCall);
  return Array.from({ length: count }, (_, nth) => topics.slice(nth * topicsPerCall, (nth + 1) * topicsPerCall));
}
