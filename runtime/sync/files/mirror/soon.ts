import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';

/** Gathers what comes within a while and hands it on together, one batch after the other. */
export class Soon<Item> {
  #items = new Set<Item>();
  #timer: unknown;
  #running: Promise<void> = Promise.resolve();

  constructor(
    private readonly waitMs: number,
    private readonly work: (items: Item[]) => Promise<void>,
    private readonly timers: Timers = unrefTimers,
  ) {}

  add(items: readonly Item[]): void {
    for (const item of items) this.#items.add(item);
    if (this.#items.size > 0) this.#timer ??= this.timers.set(() => void this.now(), this.waitMs);
  }

  /** Hands on what has come so far, and resolves once that is done. */
  now(): Promise<void> {
    this.stop();
    const items = [...this.#items];
    this.#items.clear();
    if (items.length > 0) this.#running = this.#running.then(() => this.work(items)).catch(() => {});
    return this.#running;
  }

  stop(): void {
    if (this.#timer !== undefined) this.timers.clear(this.#timer);
    this.#timer = undefined;
  }
}
