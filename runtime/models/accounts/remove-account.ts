import { dropUndefined } from '../../../common/columns.ts';
import type { Account } from '../../../common/records/account.ts';
import { guarded } from '../../../machine/log/log.ts';
import { whileTaking } from '../../storage/arrived.ts';
import { unmark } from '../../storage/sync-units/mark-changes.ts';
import { keepFormerHome } from '../routing/policy/former-homes.ts';
import type { AccountsService } from './accounts-service.ts';
import { dismissKeysOf, loginKey } from './detection/login-keys.ts';
import { removeOwnKey } from './keys/key-secrets.ts';

export async function removeAccount(accounts: AccountsService, account: Account, synced?: boolean): Promise<void> {
  if (accounts.entries.has(account.id)) return accounts.entries.remove(account.id);
  await accounts.signIns.cli.cancel(account.id);
  forgetAccount(accounts, account, { synced });
  removeOwnKey(accounts.services, account.secretId);
}

/** Deletes the record, and sees to it that detection does not bring the same login or server back. */
export function forgetAccount(
  accounts: AccountsService,
  account: Account,
  { twinOf, synced }: { twinOf?: string; synced?: boolean } = {},
): void {
  const { dismissed, signIns, services } = accounts;
  const { id, provider, auth, email } = account;
  signIns.resets.forget(id);
  services.db.tx(() => {
    keepFormerHome(services, account);
    accounts.store.remove(id);
    if (twinOf) {
      // The other PCs keep theirs, which may hold a login that this one lacks.
      unmark(services.db, 'accounts', id);
      accounts.twinOf.set(id, twinOf).delete(twinOf);
    }
    dismissed.dismiss(dismissKeysOf(account));
  });
  if (auth === 'cli' && email && !twinOf) {
    guarded(services.log, 'removed login not declined', () => {
      const key = loginKey(provider, email, signIns.homes.whose(account).who);
      if (synced) dismissed.dismiss([key]);
      else dismissed.decline([key]);
    });
  }
  const tell = () => services.bus.emit('account.removed', dropUndefined({ id, twinOf }));
  services.db.afterCommit(() => (synced ? whileTaking(new Set([id]), tell) : tell()));
}
