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
import { cliConfigDir, type LoginPlace, loginFiles } from './home-places.ts';
import { isSurelySame } from './login-files.ts';

/** Removes the login files that were made for this account alone, and that no other one uses. */
export function removeOwnLogin(accounts: Pick<AccountsService, 'services' | 'list'>, account: Account): void {
  const { services } = accounts;
  const { id, provider, auth, home } = account;
  if (auth !== 'cli' || !home || !/^[\w-]{1,100}$/.test(id) || !/^[\w-]{1,40}$/.test(provider)) return;
  if (!samePath(home, join(services.paths.accounts, provider, id))) return;
  const isUsedHere = accounts.list().some((other) => other.id !== id && other.home && samePath(other.home, home));
  if (!isUsedHere) removeUnused(services, { provider, home });
}

/**
 * One login needs one home. A second one, of an account that was removed or merged, would be offered after a sign-out, and keep
 * the login from going to other PCs.
 */
export function removeLeftLogins(accounts: Pick<AccountsService, 'services' | 'list' | 'signIns'>, id: string): void {
  const all = accounts.list();
  const account = all.find((one) => one.id === id && one.auth === 'cli' && one.home);
  if (!account) return;
  const { homes } = accounts.signIns;
  const login = homes.whose(account);
  for (const left of homes.shared()) {
    const isUsedHere = all.some(({ home }) => home && samePath(home, left.home));
    if (left.provider === account.provider && !isUsedHere && isSurelySame(left, login))
      removeUnused(accounts.services, left);
  }
}

function removeUnused(services: Pick<Services, 'host' | 'outside'>, place: LoginPlace & { home: string }): void {
  const { provider, home } = place;
  if (isUsedByOtherCompany(services, home)) return;
  const folder = cliConfigDir(place, services.outside) ?? home;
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
