import { backoffDelay } from '../../../common/backoff.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';

const pace = { first: 2 * secondMs, greatest: 30 * minuteMs };

/**
 * Lists an app's tools again some time after it announced a change, once for announcements that come together. An app
 * that announces changes where there are none, perhaps because it was asked for the list, is asked later each time.
 */
export class Relisting {
  readonly #timers = new Map<string, unknown>();
  readonly #fruitless = new Map<string, number>();

  constructor(
    private readonly timers: Timers,
    /** Says whether the list was another one. */
    private readonly list: (id: string) => Promise<boolean>,
  ) {}

  schedule(id: string): void {
    if (this.#timers.has(id)) return;
    const fruitless = this.#fruitless.get(id) ?? 0;
    const timer = this.timers.set(() => void this.#list(id, fruitless), backoffDelay(fruitless + 1, pace));
    this.#timers.set(id, timer);
  }

  cancel(id: string): void {
    this.timers.clear(this.#timers.get(id));
    this.#timers.delete(id);
    this.#fruitless.delete(id);
  }

  stop(): void {
    for (const id of this.#timers.keys()) this.cancel(id);
  }

  async #list(id: string, fruitless: number): Promise<void> {
    this.#timers.delete(id);
    this.#fruitless.set(id, fruitless + 1);
    if (await this.list(id)) this.#fruitless.delete(id);
  }
}
