import { keepNewest } from '../../../common/keep-newest.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs } from '../../../common/time/durations.ts';

const maxModels = 200;

/** What overflows have shown of models' windows. It holds for an hour: the person may have enlarged a local one since. */
export class WindowSizes {
  readonly #learned = new Map<string, { tokens: number; at: number }>();

  constructor(private readonly clock: Clock) {}

  get(accountId: string, modelId: string): number | undefined {
    const known = this.#learned.get(`${accountId}|${modelId}`);
    return known && this.clock.now() - known.at < hourMs ? known.tokens : undefined;
  }

  learn(accountId: string, modelId: string, tokens: number): void {
    this.#learned.set(`${accountId}|${modelId}`, { tokens, at: this.clock.now() });
    keepNewest(this.#learned, maxModels);
  }
}
