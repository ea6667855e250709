/** Which ids hold which texts. A text stays while one id holds it, and goes by the id that took it last. */
export class ValueHolders {
  readonly #idsOf = new Map<string, string[]>();
  readonly #valuesOf = new Map<string, string[]>();

  get isEmpty(): boolean {
    return this.#idsOf.size === 0;
  }

  holderOf(value: string): string | undefined {
    return this.#idsOf.get(value)?.at(-1);
  }

  /** For an id that holds nothing yet. */
  add(id: string, values: string[]): void {
    this.#valuesOf.set(id, values);
    for (const value of values) this.#idsOf.set(value, [...(this.#idsOf.get(value) ?? []), id]);
  }

  /** Gives the texts that the id held. */
  remove(id: string): string[] {
    const values = this.#valuesOf.get(id) ?? [];
    this.#valuesOf.delete(id);
    for (const value of values) {
      const others = this.#idsOf.get(value)?.filter((holder) => holder !== id) ?? [];
      if (others.length > 0) this.#idsOf.set(value, others);
      else this.#idsOf.delete(value);
    }
    return values;
  }
}
