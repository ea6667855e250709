import { maxBodyLength } from '../../../common/chats/line-limits.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

/** What an agent reads costs money, and an app may go on by itself for days. */
const limits = [
  { withinMs: minuteMs, most: 30, of: () => 1 },
  { withinMs: hourMs, most: 10 * maxBodyLength, of: ({ chars }: SentEvent) => chars },
];
const maxWatchedBlocks = 500;
const rates = new WeakMap<Services, MiniAppEventRate>();

interface SentEvent {
  at: number;
  chars: number;
}

export function miniAppEventRateOf(services: Services): MiniAppEventRate {
  const rate = rates.get(services) ?? new MiniAppEventRate();
  rates.set(services, rate);
  return rate;
}

/** Keeps a mini-app from flooding its agent. */
class MiniAppEventRate {
  readonly #sent = new Map<string, SentEvent[]>();

  take(blockId: string, chars: number, clock: Clock): void {
    const event = { at: clock.now(), chars };
    const isRecent = ({ at }: SentEvent) => event.at - at < hourMs;
    const events = [...(this.#sent.get(blockId) ?? []).filter(isRecent), event];
    for (const { withinMs, most, of } of limits) {
      const recent = events.filter(({ at }) => event.at - at < withinMs);
      if (recent.reduce((sum, one) => sum + of(one), 0) <= most) continue;
      const retryAfterMs = Math.max(secondMs, Math.min(...recent.map(({ at }) => at)) + withinMs - event.at);
      throw new OstrelError('rate_limited', 'This mini-app sends too many events.', { retryAfterMs });
    }
    this.#sent.set(blockId, events);
    if (this.#sent.size <= maxWatchedBlocks) return;
    for (const [id, all] of this.#sent) if (!all.some(isRecent)) this.#sent.delete(id);
  }
}
