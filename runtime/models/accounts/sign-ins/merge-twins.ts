import { ownHomeProvider } from '../../../../common/models/coding-agents.ts';
import type { Account } from '../../../../common/records/account.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { AccountsService } from '../accounts-service.ts';
import { homeKey } from '../detection/login-keys.ts';
import { forgetAccount } from '../remove-account.ts';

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
  const { homes, cli } = accounts.signIns;
  // Whose login comes of it is known at its end, and the account is checked then.
  if (group.some(({ id }) => cli.isRunning(id))) return;
  const logins = group.sort(keptFirst).map((account) => ({ account, ...homes.whose(account) }));
  const [kept, ...twins] = logins;
  if (!kept || new Set(logins.flatMap(({ who }) => who ?? [])).size > 1) return;
  const newest = twins.reduce((newest, login) => (login.at > newest.at ? login : newest), kept);
  // Whoever worked with one of them still can.
  const { enabled, hold } = group.find((account) => account.enabled) ?? kept.account;
  const former = kept.account.home;
  const state = newest.account.state === 'disabled' ? 'unknown' : newest.account.state;
  accounts.services.db.tx(() => {
    for (const { account } of twins) forgetAccount(accounts, account, { twinOf: kept.account.id });
    if (newest === kept && enabled === kept.account.enabled) return;
    if (former && newest !== kept) accounts.dismissed.dismiss([homeKey(kept.account.provider, former)]);
    const { home } = newest.account;
    accounts.save({ ...kept.account, home, who: newest.who, enabled, hold, state: enabled ? state : 'disabled' });
  });
  if (enabled && state === 'unknown') accounts.monitor.checkOnce(kept.account.id);
}

function keptFirst(a: Account, b: Account): number {
  return Number(!!a.thisPcOnly) - Number(!!b.thisPcOnly) || a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1);
}
