import type { ErrorData } from '../../../common/errors.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { dayMs, hourMs, minuteMs, secondMs, weekMs } from '../../../common/time/durations.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';

export interface QuotaDetails {
  daily: boolean;
  perModel: boolean;
  resetsAt?: number;
}

const dailyLimit = /per.?day|daily|\bRPD\b/i;
const modelLimit = /per.?model|(?:on|for) this model|model.?quota/i;
/** OpenAI and Groq count a model's last 24 hours, and know to the second when there is room again. */
const rollingDay = /Rate limit reached for (?:model )?\S+ in .{1,200} per day \([RT]PD\): Limit/i;
const retryDelay = /retry.?delay\W{0,4}(\d+(?:\.\d+)?)s\b/i;
const amount = String.raw`(\d+(?:\.\d+)?)\s*(ms|h(?:(?:ou)?rs?)?|m(?:in(?:ute)?s?)?|s(?:ec(?:ond)?s?)?)(?![a-z])`;
const retryIn = new RegExp(
  String.raw`(?:retry|try again|resets?)\s+(?:in|after)\s+((?:${amount}(?:[\s,]|and)*)+)`,
  'i',
);

/** The limit error for what a provider wrote about its limit. */
export function rateLimitError(text: string, now: number): ErrorData {
  const stated = statedWait(text);
  if (!dailyLimit.test(text)) return engineErrors.limit(stated);
  const isRolling = rollingDay.test(text);
  // The others name a wait of seconds even when the day's quota is gone.
  const isMeant = stated !== undefined && (isRolling || stated >= hourMs);
  const wait = isMeant ? stated : nextPacificMidnight(now) - now;
  const perModel = isRolling || modelLimit.test(text);
  return engineErrors.limit(wait, { quota: { daily: true, perModel, resetsAt: now + wait } });
}

export function quotaDetails(error: Pick<ErrorData, 'details'> | undefined): QuotaDetails | undefined {
  const quota = asObject(error?.details?.quota);
  const { daily, perModel } = quota;
  if (typeof daily !== 'boolean' || typeof perModel !== 'boolean') return undefined;
  const resetsAt = asNumber(quota.resetsAt) ?? 0;
  return { daily, perModel, ...(resetsAt > 0 && { resetsAt }) };
}

/** When daily quotas start anew. */
function nextPacificMidnight(time: number): number {
  try {
    const clock = new Date(time).toLocaleTimeString('en-GB', { timeZone: 'America/Los_Angeles', hourCycle: 'h23' });
    const seconds = clock.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);
    const sinceMidnight = seconds * secondMs + (time % secondMs);
    return sinceMidnight < dayMs ? time - sinceMidnight + dayMs : time + dayMs;
  } catch {
    return time + dayMs;
  }
}

/** The wait that the headers of an answer ask for. */
export function retryAfterMs({ headers }: Response, now: number): number | undefined {
  const [milliseconds, after] = [headers.get('retry-after-ms'), headers.get('retry-after')];
  const waits = [
    milliseconds ? Number(milliseconds) : undefined,
    ...(after ? [Number(after) * secondMs, Date.parse(after) - now] : []),
  ];
  const wait = waits.find(Number.isFinite);
  return wait === undefined ? undefined : Math.max(0, wait);
}

function statedWait(text: string): number | undefined {
  const delay = retryDelay.exec(text)?.[1];
  const amounts = delay ? `${delay}s` : retryIn.exec(text)?.[1];
  if (!amounts) return undefined;
  let wait = 0;
  for (const [, count, unit = ''] of amounts.toLowerCase().matchAll(new RegExp(amount, 'g'))) {
    wait += Number(count) * unitMs(unit);
  }
  return wait <= weekMs ? Math.round(wait) : undefined;
}

function unitMs(unit: string): number {
  if (unit === 'ms') return 1;
  if (unit.startsWith('h')) return hourMs;
  return unit.startsWith('m') ? minuteMs : secondMs;
}
