import { ownHomeProvider } from '../../../../common/models/coding-agents.ts';
import type { Account } from '../../../../common/records/account.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { AccountsService } from '../accounts-service.ts';
import { forgetAccount } from '../remove-account.ts';
import { removeLeftLogins } from './homes/own-login-files.ts';

/** Two accounts that hold the same login become one. Gives the function that stops this. */
export function keepTwinsMerged(accounts: AccountsService): () => void {
  const { bus, log } = accounts.services;
  let merging = false;
  const merge = () => {
    if (merging) return;
    merging = true;
    guarded(log, 'plan twins not merged', () => {
      for (const group of sameLogins(accounts.list())) mergeGroup(accounts, group);
    });
    merging = false;
  };
  merge();
  guarded(log, 'left logins not removed', () => {
    for (const { id } of accounts.list()) removeLeftLogins(accounts, id);
  });
  return bus.on('account.upserted', ({ auth, email }) => {
    if (auth === 'cli' && email) merge();
  });
}

function sameLogins(accounts: Account[]): Account[][] {
  const groups = new Map<string, Account[]>();
  for (const account of accounts) {
    const email = account.email?.trim().toLowerCase();
    if (account.auth !== 'cli' || !email || !ownHomeProvider(account.provider)) continue;
    const key = `${account.provider}:${email}`;
    groups.set(key, [...(groups.get(key) ?? []), account]);
  }
  return [...groups.values()].filter((group) => group.length > 1);
}

/** One address may belong to two organisations, so nothing is merged without a look at the login files. */
function mergeGroup(accounts: AccountsService, group: Account[]): void {
  const { homes } = accounts.signIns;
  const logins = group.sort(keptFirst).map((account) => ({ account, ...homes.whose(account) }));
  const [kept, ...twins] = logins;
  if (!kept || new Set(logins.flatMap(({ who }) => who ?? [])).size > 1) return;
  const newest = twins.reduce((newest, login) => (login.at > newest.at ? login : newest), kept);
  const { home, state } = newest.account;
  accounts.services.db.tx(() => {
    for (const { account } of twins) forgetAccount(accounts, account, { twinOf: kept.account.id });
    if (newest !== kept)
      accounts.save({ ...kept.account, home, who: newest.who, state: kept.account.enabled ? state : 'disabled' });
    removeLeftLogins(accounts, kept.account.id);
  });
}

function keptFirst(a: Account, b: Account): number {
  return Number(!!a.thisPcOnly) - Number(!!b.thisPcOnly) || a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1);
}
