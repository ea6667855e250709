import type { Account } from '../../records/account.ts';
import { engineKindOf } from '../providers.ts';

export function runnableAccounts(accounts: readonly Account[]): Account[] {
  return accounts.filter(({ enabled, provider }) => enabled && engineKindOf(provider));
}
