import type { UsageSummary } from '../../../../../common/records/account.ts';
import { percentLeft, resetsText, resetText, waitText } from '../accounts/limit-readings.ts';
import { planName } from '../accounts/plans.ts';

export function planTitle({ provider, label }: UsageSummary): string {
  return planName(provider, label) ?? label;
}

/** What a plan's badge shows: the ring and the wait are those of the 5-hour window where there is one. */
export function badgeReading(entry: UsageSummary, now: number) {
  const { limits, weeklyResetsAt, weeklyRemainingPercent } = entry;
  const weekRuns = weeklyRemainingPercent !== undefined && (weeklyResetsAt ?? Infinity) > now;
  const weekly = weekRuns ? Math.ceil(weeklyRemainingPercent) : undefined;
  const short = limits?.windows.find(({ name }) => name === '5h');
  const ring = short ? percentLeft(short, now) : weekly;
  const resetsAt = ring === undefined ? undefined : short ? short.resetsAt : weeklyResetsAt;
  const reset = resetsAt && resetsText(resetsAt, now);
  const shortLeft = ring === undefined ? '5-hour limit reset' : `${ring}% of the 5-hour limit left`;
  const label = [
    `${planTitle(entry)}: ${weekly === undefined ? 'weekly share unknown' : `${weekly}% weekly left`}`,
    ...(short ? [shortLeft, reset] : [reset && `no 5-hour limit, weekly ${reset}`]),
    resetText(limits, now),
    limits?.stale && 'stale reading',
  ];
  return {
    weekly,
    ring,
    wait: resetsAt ? waitText(resetsAt, now) : undefined,
    label: label.filter(Boolean).join(', '),
  };
}
