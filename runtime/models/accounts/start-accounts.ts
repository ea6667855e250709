import type { Account } from '../../../common/records/account.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { AccountsService } from './accounts-service.ts';
import { installPwsh7 } from './installs/install-pwsh7.ts';

/** The scripted engine never calls its address. */
export async function ensureDemoAccount({ accounts }: Pick<Services, 'accounts'>): Promise<void> {
  if (!accounts.demo || accounts.list().some(({ provider }) => provider === 'compatible')) return;
  const baseUrl = 'http://127.0.0.1:9/v1';
  await accounts.add({ provider: 'compatible', label: 'Demo engine', baseUrl, demoEngine: true });
}

/** Starts the checks and the first look at this PC. The start does not wait for either; the promise never fails. */
export async function startAccounts(services: Pick<Services, 'log' | 'accounts'>): Promise<void> {
  const { accounts, log } = services;
  accounts.monitor.start();
  for (const account of accounts.list()) if (isSignedInSince(accounts, account)) accounts.monitor.checkOnce(account.id);
  void guardedAsync(log, 'PowerShell 7 not installed', async () => {
    if (await installPwsh7(accounts)) log.info("PowerShell 7 installed for the engines' shells");
  });
  await guardedAsync(log, 'detection failed', async () => {
    await accounts.detect();
    accounts.monitor.activity();
  });
}

/** The person went on in the browser after the app had ended. */
function isSignedInSince({ signIns, signOuts }: AccountsService, account: Account): boolean {
  const { auth, home, state } = account;
  const isWaiting = auth === 'cli' && home !== undefined && state === 'needs_login';
  return isWaiting && signIns.homes.held(account).at > 0 && !signOuts.byPerson(account);
}
