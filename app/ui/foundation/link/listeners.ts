/** Listeners by name. They run in the order added, and one that throws does not stop the others. */
export class Listeners {
  readonly #byName = new Map<string, Set<(data: never) => void>>();

  add(name: string, listener: (data: never) => void): () => void {
    const listeners = this.#byName.get(name) ?? new Set();
    this.#byName.set(name, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  tell(name: string, data?: unknown): void {
    for (const listener of [...(this.#byName.get(name) ?? [])]) {
      try {
        listener(data as never);
      } catch (error) {
        console.error(`[rpc] listener for ${name} failed`, error);
      }
    }
  }
}
