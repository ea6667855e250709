import { throwBadRequest } from '../../../common/errors.ts';
import { defaultLabel, typedLabel } from '../../../common/models/accounts/account-labels.ts';
import { type CliProvider, isCliProvider, ownHomeProvider } from '../../../common/models/coding-agents.ts';
import { isAccountProvider } from '../../../common/models/providers.ts';
import type { AddedAccount } from '../../../common/records/account.ts';
import type { AccountsService } from './accounts-service.ts';
import { serverKey } from './detection/login-keys.ts';
import { apiKeyAccountFields } from './keys/api-key-account-fields.ts';
import { removeOwnKey } from './keys/key-secrets.ts';
import { updateAccount } from './update-account.ts';

export interface NewAccount {
  provider: string;
  label?: string;
  /** A typed key, or the handle of a stored one. */
  apiKey?: string;
  baseUrl?: string;
  envVar?: string;
  /** The login found on this PC is added again. */
  detected?: boolean;
  demoEngine?: boolean;
  ownServer?: boolean;
}

export async function addAccount(accounts: AccountsService, given: NewAccount, away?: boolean): Promise<AddedAccount> {
  const { provider, envVar, demoEngine } = given;
  if (!isAccountProvider(provider)) throwBadRequest('Choose a supported provider.');
  if (given.detected) return accounts.found.addAgain(provider);
  const typed = typedLabel(given.label) || undefined;
  const label = typed ?? defaultLabel(provider, accounts.list());
  if (isCliProvider(provider) && !envVar) return addPlanLogin(accounts, provider, typed, label, away);

  const fields = await apiKeyAccountFields(accounts.services, { ...given, provider, label });
  const sameVariable = accounts.list().find((a) => a.auth === 'env' && a.provider === provider && a.envVar === envVar);
  if (fields.auth === 'env' && sameVariable) return sameVariable;
  if (fields.auth === 'local' && fields.baseUrl) accounts.dismissed.restore([serverKey(provider, fields.baseUrl)]);

  if (fields.auth === 'env' || demoEngine) {
    const account = accounts.save(accounts.blank(provider, { ...fields, label, detected: true }));
    accounts.startCheck(account.id);
    return account;
  }
  try {
    const account = accounts.entries.add({ ...fields, provider, label });
    const { ownServer } = given;
    return ownServer === undefined ? account : updateAccount(accounts, account.id, { ownServer });
  } catch (error) {
    removeOwnKey(accounts.services, fields.secretId);
    throw error;
  }
}

async function addPlanLogin(
  { signIns }: AccountsService,
  provider: CliProvider,
  typed: string | undefined,
  label: string,
  away?: boolean,
): Promise<AddedAccount> {
  await signIns.installer.ensure(provider);
  return ownHomeProvider(provider) ? signIns.homes.add(provider, typed, label, away) : signIns.acp.add(provider, label);
}
