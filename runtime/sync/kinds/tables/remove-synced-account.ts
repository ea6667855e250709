import { guardedAsync } from '../../../../machine/log/log.ts';
import { removeOwnLogin } from '../../../models/accounts/sign-ins/homes/own-login-files.ts';
import type { Services } from '../../../services.ts';
import { originOf } from '../../../visibility/company-chats.ts';

type Needs = Pick<Services, 'log' | 'kv' | 'clock' | 'db' | 'sync' | 'accounts' | 'turns'>;

/** Holds the accounts that were removed on another PC and are still here. A start goes on with them. */
const leaving = 'accounts.leaving';

/** Noted in the transaction that takes the removal in, and done after it. */
export function removeSyncedAccount(services: Needs, id: string): void {
  services.kv.set(leaving, id, true, services.clock.now());
  services.db.afterCommit(() => void finish(services, id));
}

/** It was connected again meanwhile. */
export function keepSyncedAccount({ kv }: Needs, id: string): void {
  kv.delete(leaving, id);
}

export async function removeLeavingAccounts(services: Needs): Promise<void> {
  for (const { key } of services.kv.list(leaving)) await finish(services, key);
}

/** An account that was removed on another PC takes the login files along that were made for it alone. */
async function finish(services: Needs, id: string): Promise<void> {
  const { accounts, kv, log, sync, turns } = services;
  const remove = async () => {
    // The company took its plan back: a program that goes on would write the renewed sign-in down again.
    if (accounts.get(id) && originOf(services, 'accounts', id)) await turns.endOnAccount(id);
    const account = accounts.get(id);
    if (!kv.has(leaving, id)) return;
    if (account) {
      await accounts.remove(id, { synced: true });
      removeOwnLogin(accounts, account);
      // The same login is news again, should the account come back.
      sync.records.units.letGo('logins', [id]);
    }
    kv.delete(leaving, id);
  };
  await guardedAsync(log, 'synced account not removed', remove, { id });
}
