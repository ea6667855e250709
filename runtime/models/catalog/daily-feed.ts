// What the two documents have in common that the catalog fetches once a day: list prices and model priors.
import { dayMs, hourMs, secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

export type FeedServices = Pick<Services, 'kv' | 'clock' | 'log' | 'outside'>;

export interface FeedTimes {
  /** The last good fetch; 0 when there was none. */
  at: number;
  /** The last failed one. */
  tried?: number;
}

export function isFeedDue(stored: FeedTimes | undefined, now: number): boolean {
  return !stored || (Math.abs(now - stored.at) >= dayMs && Math.abs(now - (stored.tried ?? 0)) >= 6 * hourMs);
}

export async function fetchFeed(address: string, maxLength: number, stop: AbortSignal): Promise<unknown> {
  const timeout = AbortSignal.timeout(20 * secondMs);
  const response = await fetch(address, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.any([stop, timeout]),
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`HTTP ${response.status}`);
  }
  let text = '';
  for await (const piece of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += piece;
    if (text.length > maxLength) throw new Error('answer too large');
  }
  stop.throwIfAborted();
  return JSON.parse(text);
}
