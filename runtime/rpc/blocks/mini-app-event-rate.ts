import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

const eventsPerMinute = 30;
const maxWatchedBlocks = 500;
const rates = new WeakMap<Services, MiniAppEventRate>();

export function miniAppEventRateOf(services: Services): MiniAppEventRate {
  const rate = rates.get(services) ?? new MiniAppEventRate();
  rates.set(services, rate);
  return rate;
}

/** Keeps a mini-app from flooding its agent. */
class MiniAppEventRate {
  readonly #times = new Map<string, number[]>();

  take(blockId: string, clock: Clock): void {
    const now = clock.now();
    const isRecent = (time: number) => now - time < minuteMs;
    const recent = (this.#times.get(blockId) ?? []).filter(isRecent);
    if (recent.length >= eventsPerMinute) {
      const retryAfterMs = Math.max(secondMs, Math.min(...recent) + minuteMs - now);
      throw new OstrelError('rate_limited', 'This mini-app sends too many events.', { retryAfterMs });
    }
    this.#times.set(blockId, [...recent, now]);
    if (this.#times.size <= maxWatchedBlocks) return;
    for (const [id, times] of this.#times) if (!times.some(isRecent)) this.#times.delete(id);
  }
}
