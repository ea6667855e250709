import { keepNewest } from '../../../common/keep-newest.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs } from '../../../common/time/durations.ts';

const maxEntries = 500;

/**
 * What overflows have shown of models' windows. It holds for an hour, since the person may enlarge a local one, and
 * for one agent only: the size is partly a guess from that agent's own request.
 */
export class WindowSizes {
  readonly #learned = new Map<string, { tokens: number; at: number }>();

  constructor(private readonly clock: Clock) {}

  get(key: string): number | undefined {
    const known = this.#learned.get(key);
    return known && this.clock.now() - known.at < hourMs ? known.tokens : undefined;
  }

  learn(key: string, tokens: number): void {
    this.#learned.set(key, { tokens, at: this.clock.now() });
    keepNewest(this.#learned, maxEntries);
  }
}
