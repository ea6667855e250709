import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import type { Account } from '../../../../common/records/account.ts';
import { listCompanies } from '../../../../machine/companies/companies.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { cliConfigDir, loginFiles } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import type { Services } from '../../../services.ts';
import { databaseFile } from '../../../storage/data-paths.ts';
import { Database } from '../../../storage/database.ts';
import { originOf } from '../../../visibility/company-chats.ts';

/** An account that was removed on another PC takes the login files along that were made for it alone. */
export async function removeSyncedAccount(
  services: Pick<Services, 'log' | 'paths' | 'host' | 'outside' | 'kv' | 'sync' | 'accounts' | 'turns'>,
  id: string,
): Promise<void> {
  const remove = async () => {
    const account = services.accounts.get(id);
    if (!account) return;
    // The company took its plan back: a program that goes on would write the renewed sign-in down again.
    if (originOf(services, 'accounts', id)) await services.turns.endOnAccount(id);
    const files = ownLoginFiles(services, account);
    await services.accounts.remove(id, { synced: true });
    for (const file of files) attempt(() => rmSync(file, { force: true }));
    // The same login is news again, should the account come back.
    services.sync.records.units.letGo('logins', [id]);
  };
  await guardedAsync(services.log, 'synced account not removed', remove, { id });
}

function ownLoginFiles(
  services: Pick<Services, 'paths' | 'host' | 'outside' | 'accounts'>,
  account: Account,
): string[] {
  const { accounts, paths, outside } = services;
  const { id, provider, auth, home } = account;
  if (auth !== 'cli' || !home || !/^[\w-]{1,100}$/.test(id) || !/^[\w-]{1,40}$/.test(provider)) return [];
  if (!samePath(home, join(paths.accounts, provider, id))) return [];
  const isUsedHere = accounts.list().some((other) => other.id !== id && other.home && samePath(other.home, home));
  if (isUsedHere || isUsedByOtherCompany(services, home)) return [];
  const folder = cliConfigDir(account, outside) ?? home;
  return loginFiles(provider).map((name) => join(folder, name));
}

/** In doubt it is. */
function isUsedByOtherCompany({ host }: Pick<Services, 'host'>, home: string): boolean {
  return listCompanies(host.app)
    .filter(({ current }) => !current)
    .some(({ folder }) => attempt(() => homesIn(folder))?.some((other) => samePath(other, home)) ?? true);
}

function homesIn(folder: string): string[] {
  const db = new Database(databaseFile({ data: folder }), { readonly: true });
  try {
    return db
      .all<{ home: string }>("SELECT home FROM accounts WHERE auth = 'cli' AND home NOT NULL")
      .map(({ home }) => home);
  } finally {
    db.close();
  }
}
