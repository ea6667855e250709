import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../../common/attempt.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { listCompanies, removalMark } from '../../../../../machine/companies/companies.ts';
import { openedFolders } from '../../../../../machine/companies/opened-companies.ts';
import { samePath } from '../../../../../machine/files/path-keys.ts';
import { resolveRealPath } from '../../../../../machine/files/real-path.ts';
import type { Outside } from '../../../../outside/outside.ts';
import type { Services } from '../../../../services.ts';
import { databaseFile } from '../../../../storage/data-paths.ts';
import { Database } from '../../../../storage/database.ts';
import type { AccountsService } from '../../accounts-service.ts';
import { homeKey } from '../../detection/login-keys.ts';
import { cliConfigDir, defaultCliHome, type LoginPlace, loginFiles } from './home-places.ts';
import { isSurelySame, type LoginIdentity } from './login-files.ts';

type Home = LoginPlace & { home: string };
type Machine = Pick<Services, 'host' | 'outside' | 'paths'>;

/** Removes the login files that were made for this account alone, and that no other one uses. */
export function removeOwnLogin(accounts: Pick<AccountsService, 'services' | 'list'>, account: Account): void {
  const { id, provider, auth, home } = account;
  if (auth !== 'cli' || !home || !/^[\w-]{1,100}$/.test(id) || !/^[\w-]{1,40}$/.test(provider)) return;
  if (samePath(home, join(accounts.services.paths.accounts, provider, id))) removeUnused(accounts, { provider, home });
}

/** A login that the person has signed out may lie in homes that this company gave up, too: it would be offered from there. */
export function removeLeftLogins(
  accounts: Pick<AccountsService, 'services' | 'list' | 'signIns' | 'dismissed'>,
  provider: string,
  login: LoginIdentity,
): void {
  for (const left of accounts.signIns.homes.shared()) {
    const isOurs = left.provider === provider && accounts.dismissed.isGivenUp(homeKey(provider, left.home));
    if (isOurs && isSurelySame(left, login)) removeUnused(accounts, left);
  }
}

function removeUnused(accounts: Pick<AccountsService, 'services' | 'list'>, place: Home): void {
  const { services } = accounts;
  const { provider, home } = place;
  const folder = cliConfigDir(place, services.outside) ?? home;
  const isUsedHere = homesOf(accounts.list()).some((used) => isSameHome(used, place));
  if (isUsedHere || isPersonsOwn(place, folder, services.outside) || isUsedByOtherCompany(services, place)) return;
  for (const name of loginFiles(provider)) attempt(() => rmSync(join(folder, name), { force: true }));
}

function homesOf(accounts: Account[]): Home[] {
  return accounts.flatMap(({ provider, home }) => (home ? { provider, home } : []));
}

/** A home's name is the id of the account that it was made for. Its path is written otherwise after a move, or through a link. */
function isSameHome(a: Home, b: Home): boolean {
  return homeKey(a.provider, a.home) === homeKey(b.provider, b.home);
}

/** By a link, either way, the person's own program may work with the same folder. */
function isPersonsOwn({ provider }: Home, folder: string, outside: Outside): boolean {
  const own = defaultCliHome(provider, outside);
  return own !== undefined && samePath(resolveRealPath(own), resolveRealPath(folder));
}

/** In doubt it is. */
export function isUsedByOtherCompany({ host, outside, paths }: Machine, home: Home): boolean {
  const listed = listCompanies(host.app).map(({ folder }) => folder);
  const folders = new Set([...listed, ...openedFolders({ ...outside, platform: process.platform })]);
  return [...folders]
    .filter((folder) => !samePath(folder, paths.data) && !existsSync(join(folder, removalMark)))
    .some((folder) => attempt(() => homesIn(folder))?.some((other) => isSameHome(other, home)) ?? true);
}

function homesIn(company: string): Home[] {
  const db = new Database(databaseFile({ data: company }), { readonly: true });
  try {
    return db.all<Home>("SELECT provider, home FROM accounts WHERE auth = 'cli' AND home NOT NULL");
  } finally {
    db.close();
  }
}
