import type { Clock } from '../../../common/time/clock.ts';

const maxKeys = 1024;

/** Fixed windows per key: a window ends `windowMs` after its first take, and refused takes count too. */
export class RateLimiter {
  readonly #windows = new Map<string, { start: number; count: number }>();

  constructor(
    private readonly limit: number,
    private readonly windowMs: number,
    private readonly clock: Clock,
  ) {}

  take(key: string): boolean {
    const now = this.clock.now();
    let window = this.#windows.get(key);
    if (!window || Math.abs(now - window.start) >= this.windowMs) {
      if (this.#windows.size >= maxKeys) this.#prune(now);
      window = { start: now, count: 0 };
      this.#windows.set(key, window);
    }
    return ++window.count <= this.limit;
  }

  #prune(now: number): void {
    for (const [key, { start }] of this.#windows) if (Math.abs(now - start) >= this.windowMs) this.#windows.delete(key);
    if (this.#windows.size >= maxKeys) this.#windows.clear();
  }
}
