import type { Account } from '../../records/account.ts';
import type { HeldWork } from '../../records/activity.ts';
import { engineKindOf, isLocalProvider, providerName } from '../providers.ts';
import { serverElsewhere } from '../server-base-url.ts';
import { hasRefusedKey, isOutOfReach, lacksCredit } from './blocked.ts';
import { runnableAccounts } from './runnable-accounts.ts';

export type AccountTrouble = Pick<HeldWork, 'cause' | 'name' | 'host'>;

/** A connected account whose service does not answer. */
export function silentService(accounts: readonly Account[]): AccountTrouble | undefined {
  const silent = runnableAccounts(accounts).find(({ state }) => state === 'unreachable');
  if (!silent) return undefined;
  const name = isLocalProvider(silent.provider) ? providerName(silent.provider) : silent.label;
  return isOutOfReach(silent)
    ? { cause: 'offline', name }
    : { cause: 'notRunning', name, host: serverElsewhere(silent) };
}

/** A connected account that runs again once a person has done something. */
export function closedAccount(accounts: readonly Account[]): AccountTrouble | undefined {
  const runnable = runnableAccounts(accounts);
  const unpaid = runnable.find(lacksCredit);
  if (unpaid) return { cause: unpaid.hold?.reason === 'cap' ? 'atCap' : 'noCredit', name: unpaid.label };
  const refused = runnable.find(hasRefusedKey);
  if (refused) return { cause: 'keyRefused', name: refused.label };
  const signedOut = runnable.find(({ state }) => state === 'needs_login');
  if (signedOut) return { cause: 'signIn', name: signedOut.label };
  const off = runnable.length === 0 && accounts.find(({ provider }) => engineKindOf(provider));
  return off ? { cause: 'switchedOff', name: off.label } : undefined;
}
