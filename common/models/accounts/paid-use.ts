import { attempt } from '../../attempt.ts';
import { dropUndefined } from '../../columns.ts';
import { OstrelError } from '../../errors.ts';
import { isPlainObject, type JsonObject } from '../../json.ts';
import { type Account, accountAuths, type UsageLimits } from '../../records/account.ts';
import { cleanName } from '../../text/clean-name.ts';
import { billingClass, extraUsagePossible } from './billing-class.ts';
import { mergeUsage } from './merge-usage.ts';
import { type PaidUseCause, paidUseAdvice, paidUseCauseTexts, paidUseOffText } from './paid-use-texts.ts';
import { fullWindowsReset, latest, liveWindows, windowApplies } from './usage-windows.ts';

interface PaidUseChoice {
  routing?: { allowPaidFallback?: boolean };
}

/** The settings, or the store that gives them. */
type PaidUseSettings = PaidUseChoice | { get(): PaidUseChoice } | undefined;

interface Use {
  now: number;
  model?: string;
  details?: JsonObject;
}

const offReason = 'paid_fallback_off';

/** Settings that cannot be read allow nothing. */
export function paidFallbackAllowed(settings: PaidUseSettings): boolean {
  return (
    attempt(() => (settings && 'get' in settings ? settings.get() : settings)?.routing?.allowPaidFallback) === true
  );
}

function overageActive(limits: UsageLimits | undefined, now: number, model?: string): boolean {
  return (limits?.overageUntil ?? now) > now || liveWindows(limits, now, model).some((w) => w.usedPercent >= 100);
}

export function latestQuotaReset(limits: UsageLimits | undefined, now: number, model?: string): number | undefined {
  const overageUntil = (limits?.overageUntil ?? now) > now ? limits?.overageUntil : undefined;
  return latest(fullWindowsReset(limits, now, model), overageUntil);
}

/** Why a use of the account could cost extra. What cannot be ruled out counts as paid. */
export function paidUseCause(account: Account | undefined, now: number, model?: string): PaidUseCause | undefined {
  if (!account || !accountAuths.includes(account.auth)) return 'unclassified';
  const billing = billingClass(account);
  if (billing === 'free') return undefined;
  if (billing === 'paid') return 'pay_per_use';
  if (account.credits) return 'extra_usage_unverified';
  if (overageActive(account.limits, now, model)) return 'extra_usage';
  if (!extraUsagePossible(account).possible) return undefined;
  const windows = account.limits?.windows.filter(({ name }) => windowApplies(name, model)) ?? [];
  const current = windows.every(
    ({ usedPercent, resetsAt }) => Number.isFinite(usedPercent) && (resetsAt ?? Infinity) > now,
  );
  return windows.length > 0 && current ? undefined : 'extra_usage_unverified';
}

export function allowedAccounts(
  settings: PaidUseSettings,
  accounts: readonly Account[],
  now: number,
  model?: string,
): Account[] {
  const allowed = paidFallbackAllowed(settings);
  return accounts.filter((account) => allowed || !paidUseCause(account, now, model));
}

/** The cause that forbids going on, given a reading that the account's record may not hold yet. */
export function paidUseReason(
  settings: PaidUseSettings,
  account: Account | undefined,
  fresh: UsageLimits | undefined,
  { now, model }: Use,
): PaidUseCause | undefined {
  if (paidFallbackAllowed(settings)) return undefined;
  return paidUseCause(
    account && fresh ? { ...account, limits: mergeUsage(account.limits, fresh) } : account,
    now,
    model,
  );
}

export function assertPaidUseAllowed(
  settings: PaidUseSettings,
  account: Account | undefined,
  purpose: string,
  use: Use,
): void {
  const cause = paidUseReason(settings, account, undefined, use);
  if (cause) throw paidUseRefusal(account, cause, purpose, use);
}

/** `purpose` ends the sentence "so this … cannot continue". */
export function paidUseRefusal(
  account: Account | undefined,
  cause: PaidUseCause,
  purpose: string,
  { now, model, details }: Use,
): OstrelError {
  const name = account ? cleanName(account.label, account.email) : 'the account';
  const quotaWait = ((cause === 'extra_usage' || cause === 'extra_usage_unverified') && !account?.credits) || undefined;
  const reset = cause === 'extra_usage' ? latestQuotaReset(account?.limits, now, model) : undefined;
  return paidUseOffError(
    `${name} ${paidUseCauseTexts[cause]}, so this ${purpose} cannot continue under the current paid-use setting`,
    dropUndefined({ purpose, cause, accountId: account?.id, quotaWait, ...details }),
    (reset ?? now) - now,
  );
}

export function paidUseOffError(text: string, details?: JsonObject, retryAfterMs = 0): OstrelError {
  const goesOn = 'It goes on when a plan has quota again, or when settings.json routing.allowPaidFallback is true.';
  return new OstrelError('unavailable', `${paidUseOffText(text)}. ${goesOn} ${paidUseAdvice}`, {
    details: { reason: offReason, ...details },
    retryAfterMs: retryAfterMs > 0 ? retryAfterMs : undefined,
  });
}

/** For a thrown error and for the data of one. */
export function isPaidUseOffError(error: unknown): boolean {
  return isPlainObject(error) && isPlainObject(error.details) && error.details.reason === offReason;
}
