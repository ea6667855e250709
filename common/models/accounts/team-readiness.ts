// Why the team cannot start, as far as accounts and models tell.
import type { Account } from '../../records/account.ts';
import type { CatalogModel } from '../../records/catalog-model.ts';
import { isPaidAccount } from './billing-class.ts';
import { accountReady, blockedUntil, hasRefusedKey, lacksCredit } from './blocked.ts';
import { runnableAccounts } from './runnable-accounts.ts';

/** When the first account is free again by itself; nothing while one is free, or none will be. */
export function accountsUsedUpUntil(accounts: readonly Account[], now: number): number | undefined {
  const freeAt = (account: Account) => blockedUntil(account, now) ?? now;
  const earliest = Math.min(
    ...turnAccounts(accounts).map((account) =>
      (lacksCredit(account) || hasRefusedKey(account)) && freeAt(account) > now ? Infinity : freeAt(account),
    ),
  );
  return earliest > now && Number.isFinite(earliest) ? earliest : undefined;
}

export function paidUseBlocked(
  accounts: readonly Account[],
  routing: { allowPaidFallback: boolean } | undefined,
): boolean {
  const usable = turnAccounts(accounts);
  return routing?.allowPaidFallback === false && usable.length > 0 && usable.every(isPaidAccount);
}

export function noUsableModel(
  models: readonly Pick<CatalogModel, 'available'>[],
  accounts: readonly Account[],
): boolean {
  return models.length > 0 ? !models.some(({ available }) => available) : !accounts.some(accountReady);
}

function turnAccounts(accounts: readonly Account[]): Account[] {
  return runnableAccounts(accounts).filter(accountReady);
}
