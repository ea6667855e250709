import { tryAccount } from '../../models/accounts/try/try-account.ts';
import type { Handler } from '../registrar.ts';
import { guardStoredKey } from './stored-key-guard.ts';

export const testEndpoint: Handler<'accounts.test'> = ({ provider, baseUrl, apiKey }, context) => {
  guardStoredKey(context, { provider, baseUrl, apiKey });
  return context.services.accounts.test(provider, baseUrl, apiKey);
};

export const runAccountTest: Handler<'accounts.try'> = ({ id }, { services }) => tryAccount(services, id);
