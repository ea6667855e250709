import type { Account } from '../../records/account.ts';
import { type EngineKind, engineKindOf, isMediaProvider } from '../providers.ts';
import { billingClass, isPaidAccount } from './billing-class.ts';
import { pastLimitOnExtraUsage, usableNow } from './blocked.ts';
import { quotaLeftPercent, weeklyWindow } from './usage-windows.ts';

const unknownQuotaPercent = 50;

/** Infinite where there is no week to use up. */
export function weeklyReset(account: Account, now: number): number {
  return (billingClass(account) === 'plan' ? weeklyWindow(account.limits, now)?.resetsAt : undefined) ?? Infinity;
}

/** What is paid for already comes first, and of that the plan whose week ends sooner. */
export function compareAccounts(a: Account, b: Account, now: number, model?: string): number {
  const ranks: ((account: Account) => number)[] = [
    (account) => Number(isPaidAccount(account) || pastLimitOnExtraUsage(account, now, model)),
    (account) => weeklyReset(account, now),
    ({ priority }) => priority,
    ({ limits }) => -(quotaLeftPercent(limits, now, model) ?? unknownQuotaPercent),
    ({ state }) => Number(state !== 'ok'),
    ({ createdAt }) => createdAt,
  ];
  for (const rank of ranks) {
    const [first, second] = [rank(a), rank(b)];
    if (first !== second) return first < second ? -1 : 1;
  }
  return 0;
}

/** Every account: those usable now in the order they are tried, then the others. */
export function orderedAccounts(accounts: readonly Account[], now: number): Account[] {
  const usable = accounts.filter((account) => usableNow(account, now));
  const others = accounts.filter((account) => !usableNow(account, now));
  return [
    ...usable.sort((a, b) => compareAccounts(a, b, now)),
    ...others.sort(
      (a, b) => Number(b.enabled) - Number(a.enabled) || a.priority - b.priority || a.createdAt - b.createdAt,
    ),
  ];
}

/** The accounts of an engine that can run the model now, best first. */
export function engineAccounts(
  accounts: readonly Account[],
  engine: EngineKind | 'fake',
  now: number,
  model?: string,
): Account[] {
  const serves = (provider: string) =>
    engine === 'fake'
      ? provider === 'compatible'
      : engineKindOf(provider) === engine || (engine === 'compatible' && isMediaProvider(provider));
  return accounts
    .filter((account) => serves(account.provider) && usableNow(account, now, model))
    .sort((a, b) => compareAccounts(a, b, now, model));
}
