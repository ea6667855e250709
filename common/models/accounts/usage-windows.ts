import type { UsageLimits, UsageWindow } from '../../records/account.ts';
import { slugOf } from '../../text/slug.ts';

const dayMinutes = 1440;
export const weekMinutes = 7 * dayMinutes;

export function usageWindowName(minutes: number, scope?: string): string {
  return scope ? `${lengthName(minutes)}-${scope}` : lengthName(minutes);
}

function lengthName(minutes: number): string {
  if (minutes === weekMinutes) return 'weekly';
  if (minutes % dayMinutes === 0) return `${minutes / dayMinutes}d`;
  return minutes % 60 === 0 ? `${minutes / 60}h` : `${minutes}m`;
}

/** "opus" of "weekly-opus". A window without a scope is general. */
export function windowScope(name: string): string | undefined {
  return /^(?:weekly|\d+[dhm])-(.+)$/.exec(name)?.[1];
}

/** A scope must match whole parts of the model's name. */
export function windowApplies(name: string, model?: string): boolean {
  const scope = windowScope(name);
  return !scope || (!!model && `-${slugOf(model)}-`.includes(`-${scope}-`));
}

/** The windows that count for the model and have not been reset since they were read. */
export function liveWindows(limits: UsageLimits | undefined, now: number, model?: string): UsageWindow[] {
  return (limits?.windows ?? []).filter(
    ({ name, resetsAt }) => (resetsAt === undefined || resetsAt > now) && windowApplies(name, model),
  );
}

export function quotaLeftPercent(limits: UsageLimits | undefined, now: number, model?: string): number | undefined {
  const used = liveWindows(limits, now, model).map(({ usedPercent }) => usedPercent);
  return used.length > 0 ? Math.max(0, 100 - Math.max(...used)) : undefined;
}

export function weeklyWindow(limits: UsageLimits | undefined, now: number): UsageWindow | undefined {
  return limits?.windows.find(({ name, resetsAt }) => name === 'weekly' && (resetsAt ?? now) >= now);
}

/** When the last of the model's full windows opens again. */
export function fullWindowsReset(limits: UsageLimits | undefined, now: number, model?: string): number | undefined {
  const applying = fullWindows(limits, now).filter(({ name }) => windowApplies(name, model));
  return latest(...applying.map(({ resetsAt }) => resetsAt));
}

/** The model is at its limit while the account's other models are not. */
export function scopedLimitOnly(limits: UsageLimits | undefined, now: number, model?: string): boolean {
  const full = fullWindows(limits, now);
  return full.every(({ name }) => windowScope(name)) && full.some(({ name }) => windowApplies(name, model));
}

export function latest(...times: (number | undefined)[]): number | undefined {
  const known = times.filter((time) => time !== undefined);
  return known.length > 0 ? Math.max(...known) : undefined;
}

function fullWindows(limits: UsageLimits | undefined, now: number): UsageWindow[] {
  return (limits?.windows ?? []).filter(({ usedPercent, resetsAt }) => usedPercent >= 100 && (resetsAt ?? now) > now);
}
