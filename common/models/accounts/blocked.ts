import type { Account, AccountState } from '../../records/account.ts';
import { isLocalAccount } from '../providers.ts';
import { billingClass } from './billing-class.ts';
import { fullWindowsReset, latest } from './usage-windows.ts';

/** What each state says of how the account answered last. "closed": the person has to sign in or switch it on first. */
const answers: Readonly<Record<AccountState, 'yes' | 'unknown' | 'fails' | 'closed'>> = {
  ok: 'yes',
  cooling: 'yes',
  unknown: 'unknown',
  error: 'fails',
  unreachable: 'fails',
  needs_login: 'closed',
  disabled: 'closed',
};

export function hasAnswered({ state }: Pick<Account, 'state'>): boolean {
  return answers[state] === 'yes';
}

/** Switched on, and nothing is known to be wrong with it. It may still be blocked for a while. */
export function accountReady({ enabled, state }: Pick<Account, 'enabled' | 'state'>): boolean {
  return enabled && (answers[state] === 'yes' || answers[state] === 'unknown');
}

/** Worth a try, though it may have failed last. */
export function isWorthTrying({ enabled, state }: Pick<Account, 'enabled' | 'state'>): boolean {
  return enabled && answers[state] !== 'closed';
}

/** What the check of a server of the person's own says while there is nothing to ask. */
export const noModelYet = 'It runs, but has no model yet. Download or load one there.';

/** Its service on the web did not answer: most likely this PC has no network for a moment. */
export function isOutOfReach(account: Account): boolean {
  return account.enabled && account.state === 'unreachable' && !isLocalAccount(account);
}

function planExtraUsage(account: Account): boolean {
  return account.extraUsage === true && billingClass(account) === 'plan';
}

/** It may spend nothing more, as far as anybody knows: only its next answer can tell otherwise. */
export function lacksCredit({ enabled, hold }: Account): boolean {
  return enabled && (hold?.reason === 'credit' || hold?.reason === 'cap');
}

/** It has no key that works. Some servers list their models without one, and refuse it only when they are to answer. */
export function hasRefusedKey({ enabled, auth, state, hold }: Account): boolean {
  return enabled && auth !== 'cli' && (state === 'needs_login' || hold?.reason === 'key');
}

/** The plan runs on paid extra usage now. */
export function pastLimitOnExtraUsage(account: Account, now: number, model?: string): boolean {
  return planExtraUsage(account) && fullWindowsReset(account.limits, now, model) !== undefined;
}

export function isCooling({ coolingUntil }: Account, now: number): boolean {
  return coolingUntil !== undefined && coolingUntil > now;
}

/** A rest is over at its time, though the record says so only with the next news of the account. */
export function stateAt({ state, coolingUntil = Infinity }: Account, now: number): AccountState {
  return state === 'cooling' && coolingUntil <= now ? 'ok' : state;
}

export function blockedUntil(account: Account, now: number, model?: string): number | undefined {
  return latest(isCooling(account, now) ? account.coolingUntil : undefined, limitedUntil(account, now, model));
}

/** `limited` tells a usage limit from a mere pause. */
export function coolingState(
  account: Account,
  now: number,
  model?: string,
): { until: number; limited: boolean } | undefined {
  const until = blockedUntil(account, now, model);
  return until === undefined ? undefined : { until, limited: limitedUntil(account, now, model) !== undefined };
}

export function usableNow(account: Account, now: number, model?: string): boolean {
  return accountReady(account) && blockedUntil(account, now, model) === undefined;
}

/** A plan with extra usage switched on is never blocked by its windows. */
function limitedUntil(account: Account, now: number, model?: string): number | undefined {
  return planExtraUsage(account) ? undefined : fullWindowsReset(account.limits, now, model);
}
