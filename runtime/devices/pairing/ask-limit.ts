import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { networkOf } from '../../net/incoming/addresses.ts';

const windowMs = 10 * minuteMs;
const perWindow = 5;
const tidyAt = 256;

/** A code has eight free digits: nobody may try many. */
export class AskLimit {
  readonly #windows = new Map<string, { since: number; count: number }>();

  constructor(private readonly clock: Clock) {}

  count(address = 'unknown'): void {
    const network = networkOf(address);
    const now = this.clock.now();
    const known = this.#windows.get(network);
    const window = known && now - known.since < windowMs ? known : { since: now, count: 0 };
    if (!known && this.#windows.size >= tidyAt)
      for (const [other, { since }] of this.#windows) if (now - since >= windowMs) this.#windows.delete(other);
    window.count++;
    this.#windows.set(network, window);
    if (window.count > perWindow)
      throw new OstrelError('rate_limited', 'Too many requests from this address. Try again in a few minutes.');
  }
}
