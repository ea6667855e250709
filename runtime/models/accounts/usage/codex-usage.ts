import { dropUndefined } from '../../../../common/columns.ts';
import { isGiven, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { usageWindowName } from '../../../../common/models/accounts/usage-windows.ts';
import type { ResetCredit, ResetCredits, UsageLimits, UsageWindow } from '../../../../common/records/account.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { isPercent } from './percent.ts';

const maxLimitIds = 20;
const maxCredits = 50;
const maxAvailable = 10_000;

/** The rate limits that the Codex app-server answers with; nothing when they hold no window. */
export function codexUsage(answer: unknown, readAt: number): UsageLimits | undefined {
  if (!isPlainObject(answer)) return undefined;
  const byId = isPlainObject(answer.rateLimitsByLimitId) ? answer.rateLimitsByLimitId : { codex: answer.rateLimits };
  const windows = Object.entries(byId)
    .slice(0, maxLimitIds)
    .flatMap(([id, limit]) => (/^[\w-]{1,80}$/.test(id) && isPlainObject(limit) ? windowsOf(id, limit) : []));
  if (windows.length === 0) return undefined;
  return 'rateLimitResetCredits' in answer
    ? { windows, readAt, resets: resetCredits(answer.rateLimitResetCredits) }
    : { windows, readAt };
}

function resetCredits(value: unknown): ResetCredits | undefined {
  if (!isPlainObject(value) || !isWhole(value.availableCount, 0)) return undefined;
  const available = Math.min(value.availableCount, maxAvailable);
  if (!Array.isArray(value.credits)) return { available };
  const expiry = (credit: ResetCredit) => credit.expiresAt ?? Number.MAX_VALUE;
  const credits = value.credits.slice(0, maxCredits).flatMap((entry) => creditOf(entry) ?? []);
  return { available, credits: credits.sort((a, b) => expiry(a) - expiry(b)) };
}

function windowsOf(id: string, limit: JsonObject): UsageWindow[] {
  const scope = id === 'codex' ? undefined : (scopeSlug(limit.limitName) ?? scopeSlug(id));
  return [limit.primary, limit.secondary].filter(isPlainObject).flatMap((window) => {
    const { usedPercent, windowDurationMins: windowMinutes } = window;
    const resetsAt = fromSeconds(window.resetsAt);
    if (!isPercent(usedPercent) || !isWhole(windowMinutes, 1) || (isGiven(window.resetsAt) && !resetsAt)) return [];
    return dropUndefined({ name: usageWindowName(windowMinutes, scope), windowMinutes, usedPercent, resetsAt });
  });
}

function scopeSlug(name: unknown): string | undefined {
  if (typeof name !== 'string') return undefined;
  return slugOf(name.replace(/[\x00-\x1f]/g, ''), 40) || undefined;
}

function creditOf(entry: unknown): ResetCredit | undefined {
  if (!isPlainObject(entry) || entry.status !== 'available' || typeof entry.id !== 'string') return undefined;
  const controls = /[\x00-\x1f\x7f]/g;
  const id = entry.id.replace(controls, '').trim();
  if (!id || id.length > 200) return undefined;
  const title = typeof entry.title === 'string' ? firstChars(entry.title.replace(controls, ' ').trim(), 120) : '';
  return dropUndefined({ id, title: title || undefined, expiresAt: fromSeconds(entry.expiresAt) });
}

function fromSeconds(value: unknown): number | undefined {
  return isWhole(value, 1) ? value * secondMs : undefined;
}

function isWhole(value: unknown, least: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= least;
}
