import { dropUndefined } from '../../../../common/columns.ts';
import { shortAccountNames } from '../../../../common/models/accounts/account-labels.ts';
import { weeklyWindow } from '../../../../common/models/accounts/usage-windows.ts';
import { isPlanProvider } from '../../../../common/models/providers.ts';
import type { Account, UsageLimits, UsageSummary } from '../../../../common/records/account.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { behindIntervalMs, idleIntervalMs, isFirstCandidate } from './check-pace.ts';

const staleAfterMs = 2 * minuteMs;

/** `workedMs` is how long agents have been working: readings are expected fresher once the faster checks have run. */
export function usageSummaries(accounts: readonly Account[], now: number, workedMs: number): UsageSummary[] {
  const plans = accounts.filter((a) => a.enabled && isPlanProvider(a.provider) && a.state !== 'needs_login');
  const names = shortAccountNames(plans);
  return plans.map((account) => {
    const { id, provider, label, limits } = account;
    const active = isFirstCandidate(account, accounts, now);
    const intervalMs = workedMs <= staleAfterMs ? idleIntervalMs : active ? 0 : behindIntervalMs;
    const weekly = weeklyWindow(limits, now);
    return dropUndefined({
      accountId: id,
      provider,
      label,
      name: names.get(id),
      active,
      weeklyRemainingPercent: weekly && Math.max(0, 100 - weekly.usedPercent),
      weeklyResetsAt: weekly?.resetsAt,
      limits: limits && { ...limits, stale: isStale(limits, now, intervalMs + staleAfterMs) },
    });
  });
}

function isStale({ readAt, windows }: UsageLimits, now: number, allowedMs: number): boolean {
  return now - readAt > allowedMs || windows.some(({ resetsAt }) => resetsAt !== undefined && resetsAt <= now);
}
