import { guardedAsync } from '../../../../machine/log/log.ts';
import { removeOwnLogin } from '../../../models/accounts/sign-ins/homes/own-login-files.ts';
import type { Services } from '../../../services.ts';
import { originOf } from '../../../visibility/company-chats.ts';

/** An account that was removed on another PC takes the login files along that were made for it alone. */
export async function removeSyncedAccount(
  services: Pick<Services, 'log' | 'kv' | 'sync' | 'accounts' | 'turns'>,
  id: string,
): Promise<void> {
  const remove = async () => {
    const account = services.accounts.get(id);
    if (!account) return;
    // The company took its plan back: a program that goes on would write the renewed sign-in down again.
    if (originOf(services, 'accounts', id)) await services.turns.endOnAccount(id);
    await services.accounts.remove(id, { synced: true });
    removeOwnLogin(services.accounts, account);
    // The same login is news again, should the account come back.
    services.sync.records.units.letGo('logins', [id]);
  };
  await guardedAsync(services.log, 'synced account not removed', remove, { id });
}
