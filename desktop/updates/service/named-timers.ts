import type { Timers } from '../../../common/time/timers.ts';

/** One pending timer for each name. */
export class NamedTimers<Name extends string> {
  readonly #pending = new Map<Name, unknown>();

  constructor(private readonly timers: Timers) {}

  has(name: Name): boolean {
    return this.#pending.has(name);
  }

  set(name: Name, run: () => void, ms: number): void {
    this.clear(name);
    const timer = this.timers.set(() => {
      this.#pending.delete(name);
      run();
    }, ms);
    this.#pending.set(name, timer);
  }

  clear(name: Name): void {
    this.timers.clear(this.#pending.get(name));
    this.#pending.delete(name);
  }

  clearAll(): void {
    for (const name of [...this.#pending.keys()]) this.clear(name);
  }
}
