import { guarded } from '../../../../machine/log/log.ts';
import type { AccountsService } from '../accounts-service.ts';
import { keySecretId } from './key-secrets.ts';

/**
 * An account whose key was deleted needs a sign-in; one whose key comes back, or gets a new value, is as new: what was known of
 * the old key says nothing of this one. Gives the function that stops the watch.
 */
export function watchKeyAccounts(accounts: AccountsService): () => void {
  const { secrets, clock, log } = accounts.services;
  const gone = new Set<string>();

  const match = (changedId?: string) => {
    for (const account of accounts.list()) {
      if (account.auth !== 'api_key' || !account.secretId || !account.enabled) continue;
      const secretId = keySecretId(account.secretId);
      const refused = account.state === 'needs_login';
      if (!secrets.find(secretId)) {
        gone.add(account.id);
        if (!refused) accounts.save({ ...account, state: 'needs_login', checkedAt: clock.now() });
      } else if (gone.delete(account.id) || secretId === changedId) {
        accounts.save({ ...account, state: 'unknown', coolingUntil: undefined, hold: undefined });
        accounts.startCheck(account.id);
      }
    }
  };
  const guardedMatch = (id?: string) => guarded(log, 'key accounts not matched with the catalog', () => match(id));
  guardedMatch();
  return secrets.observe(guardedMatch);
}
