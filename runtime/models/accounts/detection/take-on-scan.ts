import { defaultLabel } from '../../../../common/models/accounts/account-labels.ts';
import { onDefaultLogin } from '../../../../common/models/accounts/default-login.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { AccountsService } from '../accounts-service.ts';
import { envKey } from '../keys/env-key.ts';
import { serverKey } from './login-keys.ts';
import type { Scan } from './scan-this-pc.ts';

/** Takes on what costs nothing and needs no choice: local servers, and a fresh look at accounts that changed. */
export function takeOnScan(accounts: AccountsService, scan: Scan): void {
  const dismissed = accounts.dismissed.keys();
  for (const { provider, baseUrl } of scan.localServers) {
    const all = accounts.list();
    if (dismissed.includes(serverKey(provider, baseUrl))) continue;
    if (all.some((account) => account.provider === provider && account.baseUrl === baseUrl)) continue;
    const label = defaultLabel(provider, all);
    accounts.save(accounts.blank(provider, { label, auth: 'local', baseUrl, state: 'ok', detected: true }));
  }
  for (const account of accounts.list().filter(({ enabled }) => enabled)) {
    if (account.auth === 'env') followVariable(accounts, account);
    else if (cliChanged(account, scan)) accounts.monitor.checkOnce(account.id);
  }
}

function cliChanged(account: Account, { clis }: Scan): boolean {
  const cli = clis.find(({ provider, path }) => provider === account.provider && path);
  if (!cli) return false;
  return account.state === 'error' || (onDefaultLogin(account) && cli.loggedIn === (account.state === 'needs_login'));
}

function followVariable(accounts: AccountsService, account: Account): void {
  const hasKey = envKey(account, accounts.services.outside.env) !== undefined;
  if (account.state !== 'needs_login' && !hasKey) accounts.save({ ...account, state: 'needs_login' });
  else if (account.state === 'needs_login' && hasKey) accounts.monitor.checkOnce(account.id);
}
