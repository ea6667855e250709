import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { listCompanies } from '../../../../../machine/companies/companies.ts';
import { samePath } from '../../../../../machine/files/path-keys.ts';
import type { Services } from '../../../../services.ts';
import { databaseFile } from '../../../../storage/data-paths.ts';
import { Database } from '../../../../storage/database.ts';
import type { AccountsService } from '../../accounts-service.ts';
import { cliConfigDir, loginFiles } from './home-places.ts';

/** Removes the login files that were made for this account alone, and that no other one uses. */
export function removeOwnLogin(accounts: Pick<AccountsService, 'services' | 'list'>, account: Account): void {
  const { services } = accounts;
  const { id, provider, auth, home } = account;
  if (auth !== 'cli' || !home || !/^[\w-]{1,100}$/.test(id) || !/^[\w-]{1,40}$/.test(provider)) return;
  if (!samePath(home, join(services.paths.accounts, provider, id))) return;
  const isUsedHere = accounts.list().some((other) => other.id !== id && other.home && samePath(other.home, home));
  if (isUsedHere || isUsedByOtherCompany(services, home)) return;
  const folder = cliConfigDir(account, services.outside) ?? home;
  for (const name of loginFiles(provider)) attempt(() => rmSync(join(folder, name), { force: true }));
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
