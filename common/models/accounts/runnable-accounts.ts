import type { Account } from '../../records/account.ts';
import { engineKindOf } from '../providers.ts';
import { accountReady, blockedUntil } from './blocked.ts';

/** What these questions need of a catalog entry. */
interface ServedModel {
  provider: string;
  model: string;
  available: boolean;
  /** Empty when every account of the provider serves it. */
  accounts?: readonly string[];
}

export function runnableAccounts(accounts: readonly Account[]): Account[] {
  return accounts.filter(({ enabled, provider }) => enabled && engineKindOf(provider));
}

/** Whether some account is free of limits and cooling; with models, for one of those it serves. */
export function anyAccountUsable(
  accounts: readonly Account[],
  now: number,
  models?: readonly ServedModel[],
  filter: (account: Account, model?: string) => boolean = () => true,
): boolean {
  const free = (account: Account, model?: string) =>
    blockedUntil(account, now, model) === undefined && filter(account, model);
  return runnableAccounts(accounts).some((account) =>
    models ? models.some((entry) => serves(account, entry) && free(account, entry.model)) : free(account),
  );
}

/** When the first blocked account opens again. */
export function earliestAccountFree(
  accounts: readonly Account[],
  now: number,
  models: readonly ServedModel[],
): number | undefined {
  let earliest = Infinity;
  for (const account of runnableAccounts(accounts).filter(accountReady)) {
    for (const entry of models) {
      if (serves(account, entry)) earliest = Math.min(earliest, blockedUntil(account, now, entry.model) ?? Infinity);
    }
  }
  return earliest === Infinity ? undefined : earliest;
}

function serves({ id, provider }: Account, entry: ServedModel): boolean {
  return entry.available && entry.provider === provider && (!entry.accounts?.length || entry.accounts.includes(id));
}
