import { dropUndefined } from '../../../../common/columns.ts';
import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { usageWindowName, weekMinutes } from '../../../../common/models/accounts/usage-windows.ts';
import type { UsageLimits, UsageWindow } from '../../../../common/records/account.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { isPercent } from './percent.ts';

type LimitType = { minutes: number; scope?: string };

const limitTypes = new Map<string, LimitType>([
  ['five_hour', { minutes: 300 }],
  ['seven_day', { minutes: weekMinutes }],
  ['seven_day_opus', { minutes: weekMinutes, scope: 'opus' }],
  ['seven_day_sonnet', { minutes: weekMinutes, scope: 'sonnet' }],
  ['seven_day_oauth_apps', { minutes: weekMinutes, scope: 'oauth-apps' }],
]);
const plans = ['pro', 'max', 'ultra', 'team', 'enterprise'];
const openOverageMs = 5 * hourMs;

/** The answer to Claude Code's usage request. */
export function claudeUsage(answer: unknown, readAt: number): { limits?: UsageLimits; plan?: string } {
  if (!isPlainObject(answer) || answer.rate_limits_available !== true) return {};
  const entries = isPlainObject(answer.rate_limits) ? answer.rate_limits : {};
  const windows = [...limitTypes].flatMap(([name, type]) => {
    const entry = entries[name];
    if (!isPlainObject(entry) || !isPercent(entry.utilization)) return [];
    const resetsAt = typeof entry.resets_at === 'string' ? Date.parse(entry.resets_at) : 0;
    return windowOf(type, entry.utilization, resetsAt > 0 ? resetsAt : undefined);
  });
  return dropUndefined({
    limits: windows.length > 0 ? { windows, readAt } : undefined,
    plan: plans.find((plan) => plan === answer.subscription_type),
  });
}

/** What an event of Claude Code's stream says about one limit. */
export function claudeLimitInfo(
  event: unknown,
  readAt: number,
): { rejected: boolean; resetsAt?: number; limits?: UsageLimits } {
  const info = isPlainObject(event) ? event.rate_limit_info : undefined;
  if (!isPlainObject(info)) return { rejected: false };
  const rejected = info.status === 'rejected';
  const resetsAt = epochMs(info.resetsAt);
  const window = streamWindow(info, rejected, resetsAt);
  const limits: UsageLimits = { windows: window ? [window] : [], readAt, partial: true };
  if (info.isUsingOverage === true || info.overageInUse === true) {
    limits.overageUntil = resetsAt && resetsAt > readAt ? resetsAt : readAt + openOverageMs;
  }
  return dropUndefined({ rejected, resetsAt, limits: window || limits.overageUntil ? limits : undefined });
}

/** Only a rejection marks a window full. */
function streamWindow(info: JsonObject, rejected: boolean, resetsAt?: number): UsageWindow | undefined {
  const name = String(info.rateLimitType);
  const type = limitTypes.get(name) ?? (name.startsWith('seven_day') ? { minutes: weekMinutes } : undefined);
  const given =
    typeof info.utilization === 'number' && Number.isFinite(info.utilization) ? info.utilization : undefined;
  if (!type || (given === undefined && !rejected)) return undefined;
  const percent = given === undefined ? 100 : given <= 1 ? given * 100 : given;
  return isPercent(percent) ? windowOf(type, rejected ? 100 : Math.min(99, percent), resetsAt) : undefined;
}

function windowOf({ minutes, scope }: LimitType, usedPercent: number, resetsAt?: number): UsageWindow {
  return dropUndefined({ name: usageWindowName(minutes, scope), windowMinutes: minutes, usedPercent, resetsAt });
}

/** The stream gives seconds or milliseconds. */
function epochMs(value: unknown): number | undefined {
  if (typeof value !== 'number' || !(value > 0)) return undefined;
  return value < 1e12 ? value * secondMs : value;
}
