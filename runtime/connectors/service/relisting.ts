import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';

const gatherMs = 2 * secondMs;

/** Lists an app's tools again some time after it announced a change, once for announcements that come together. */
export class Relisting {
  readonly #timers = new Map<string, unknown>();

  constructor(
    private readonly timers: Timers,
    private readonly list: (id: string) => void,
  ) {}

  schedule(id: string): void {
    if (this.#timers.has(id)) return;
    const timer = this.timers.set(() => {
      this.#timers.delete(id);
      this.list(id);
    }, gatherMs);
    this.#timers.set(id, timer);
  }

  cancel(id: string): void {
    this.timers.clear(this.#timers.get(id));
    this.#timers.delete(id);
  }

  stop(): void {
    for (const id of this.#timers.keys()) this.cancel(id);
  }
}
