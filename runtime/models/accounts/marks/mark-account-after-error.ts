import { dropUndefined } from '../../../../common/columns.ts';
import { trimmed } from '../../../../common/json.ts';
import { isPaidUseOffError } from '../../../../common/models/accounts/paid-use.ts';
import { scopedLimitOnly, usageWindowName } from '../../../../common/models/accounts/usage-windows.ts';
import { isPlanProvider } from '../../../../common/models/providers.ts';
import type { Account, AccountHold, UsageLimits } from '../../../../common/records/account.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import { dayMs, minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import { type QuotaDetails, quotaDetails } from '../../http/rate-limit-error.ts';
import { maskKeys } from '../keys/mask-keys.ts';
import { sameConnection } from '../keys/same-connection.ts';
import { type AccountErrorKind, accountErrorKind, type StoppedRun } from './account-error-kind.ts';

type Needs = Pick<Services, 'clock' | 'outside' | 'secrets' | 'accounts'>;

const limitWaitMs = 15 * minuteMs;
const failureWaitMs = 5 * minuteMs;
const shortestWaitMs = minuteMs;

/** Takes the account out of routing for as long as its failure calls for. Gives the kind of the failure. */
export function markAccountAfterError(
  services: Needs,
  account: Account,
  model: string,
  run: StoppedRun,
): AccountErrorKind | undefined {
  const { accounts } = services;
  const kind = accountErrorKind(run);
  const details = run.error?.details ?? {};
  if (!kind || isPaidUseOffError(run.error)) return kind;
  // What a call met elsewhere, or with an old key, says nothing of the account as it is now.
  const now = accounts.get(account.id);
  if (details.newKey || !now || !sameConnection(now, account)) return kind;

  if (kind === 'signed_out' && account.auth === 'cli' && isPlanProvider(account.provider)) {
    accounts.markUnavailable(account.id, 'needs_login');
  } else if (kind === 'missing') accounts.markUnavailable(account.id, 'error');
  else if (kind === 'billing') holdForPayment(services, account, trimmed(details.said));
  else if (kind === 'overload' && details.unreachable === true) {
    accounts.markUnavailable(account.id, 'unreachable');
  } else if (![details.local, details.request, details.stalled, details.switchedOff].includes(true)) {
    cool(services, account, model, run, kind);
    // Only a check tells a lost key or login from a pause, and waiting work would cool the account again before the next one.
    if (kind === 'signed_out') accounts.startCheck(account.id);
  }
  return kind;
}

/** A good run shows that the payment problem is over. */
export function releaseAccountHold({ accounts }: Pick<Services, 'accounts'>, account: Account): void {
  accounts.setHold(account.id);
}

function holdForPayment(services: Needs, { id }: Account, said: string): void {
  const message = maskKeys(services, said) || undefined;
  services.accounts.setHold(id, dropUndefined({ reason: 'billing', since: services.clock.now(), message }));
}

/** A limit of one model leaves the account usable for the others. */
function cool(
  { accounts, clock }: Pick<Services, 'clock' | 'accounts'>,
  { id }: Account,
  model: string,
  run: StoppedRun,
  kind: AccountErrorKind,
) {
  const now = clock.now();
  if (kind === 'limit' && scopedLimitOnly(accounts.get(id)?.limits, now, model)) return;
  const daily = kind === 'limit' ? dailyQuotaLimits(quotaDetails(run.error), model, now) : undefined;
  const waitMs = run.error?.retryAfterMs ?? (kind === 'limit' ? limitWaitMs : failureWaitMs);
  const unpaid = run.error?.details?.unpaid;
  const reason = kind === 'signed_out' ? 'key' : unpaid === 'credit' || unpaid === 'cap' ? unpaid : undefined;
  const hold: AccountHold | undefined = reason && { reason, since: now };
  if (daily && scopedLimitOnly(daily, now, model)) accounts.updateLimits(id, daily);
  else accounts.markLimited(id, now + Math.max(shortestWaitMs, waitMs), { reading: daily, hold });
}

/** A provider's daily quota as a full window. */
function dailyQuotaLimits(quota: QuotaDetails | undefined, model: string, now: number): UsageLimits | undefined {
  const { daily, resetsAt = 0, perModel } = quota ?? {};
  if (!daily || resetsAt <= now) return undefined;
  const windowMinutes = dayMs / minuteMs;
  const name = usageWindowName(windowMinutes, perModel ? slugOf(model) : undefined);
  return { windows: [{ name, windowMinutes, usedPercent: 100, resetsAt }], readAt: now, partial: true };
}
