import { fullWindowsReset, windowScope } from '../../../../../common/models/accounts/usage-windows.ts';
import type { UsageLimits, UsageWindow } from '../../../../../common/records/account.ts';
import { capitalized, countOf } from '../../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { comingTime } from '../../../controls/time-texts.ts';

// An account's limits in words.

const lengthUnits: Record<string, string> = { d: 'day', h: 'hour', m: 'minute' };

/** Nothing once the window has reset. */
export function percentLeft({ usedPercent, resetsAt = Infinity }: UsageWindow, now: number): number | undefined {
  return resetsAt > now ? Math.max(0, Math.ceil(100 - usedPercent)) : undefined;
}

/** "5 hours", "Daily", "Weekly · Opus" */
export function windowLabel(name: string): string {
  const [, count = '', unit = ''] = /^(\d+)([dhm])/.exec(name) ?? [];
  const named = name.startsWith('weekly') ? 'Weekly' : count + unit === '1d' ? 'Daily' : undefined;
  const length = named ?? (count ? countOf(Number(count), lengthUnits[unit] ?? unit) : name);
  const scope = windowScope(name);
  return scope ? `${length} · ${capitalized(scope)}` : length;
}

export function resetsText(at: number, now: number): string {
  return `resets ${comingTime(at, now)}`;
}

/** Only while a full window holds the whole account. */
export function resetText(limits: UsageLimits | undefined, now: number): string | undefined {
  const until = fullWindowsReset(limits, now);
  return until === undefined ? undefined : `Limit reached · ${resetsText(until, now)}`;
}

/** A line for each window that still runs. */
export function quotaLines(limits: UsageLimits | undefined, now: number): string[] {
  return (limits?.windows ?? []).flatMap((window) => {
    const left = percentLeft(window, now);
    if (left === undefined) return [];
    const reset = window.resetsAt ? `, ${resetsText(window.resetsAt, now)}` : '';
    return `${windowLabel(window.name)}: ${left === 0 ? 'used up' : `${left}% left`}${reset}`;
  });
}

/** "12m", "2h", "3d" */
export function waitText(at: number, now: number): string {
  const minutes = Math.ceil((at - now) / minuteMs);
  if (minutes < 60) return `${minutes}m`;
  return minutes < 24 * 60 ? `${Math.round(minutes / 60)}h` : `${Math.round(minutes / (24 * 60))}d`;
}
