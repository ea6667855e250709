import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { type AccountProvider, isLocalProvider, providerOfKeyVariable } from '../../../../common/models/providers.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import type { Account } from '../../../../common/records/account.ts';
import { secretIdOf } from '../../../../common/secrets/secret-handles.ts';
import type { Services } from '../../../services.ts';
import { envKey } from './env-key.ts';
import { givenKey, storeKey } from './key-secrets.ts';

interface KeyInput {
  provider: AccountProvider;
  label: string;
  apiKey?: string;
  baseUrl?: string;
  envVar?: string;
}

type KeyFields = Pick<Account, 'auth' | 'baseUrl' | 'secretId' | 'envVar'>;

/** How a new account reaches its server. A typed key is stored last, when nothing can be refused any more. */
export async function apiKeyAccountFields(
  services: Pick<Services, 'log' | 'outside' | 'secrets'>,
  input: KeyInput,
): Promise<KeyFields> {
  const { provider, label, envVar } = input;
  const typed = input.apiKey?.trim();
  const url = input.baseUrl?.trim();
  if (envVar) {
    if (typed || url) throwBadRequest('Use either the key from the environment or your own key and server.');
    return envFields(services, provider, envVar);
  }
  const isLocal = isLocalProvider(provider);
  const keyOptional = isLocal || provider === 'compatible' || provider === 'decision-api';
  const baseUrl = url || keyOptional ? checkedServerUrl(provider, url) : undefined;
  const key = await givenKey(services, typed);
  if (!typed || !key) {
    if (!keyOptional) throwBadRequest('Enter an API key for this connection.');
    return { auth: isLocal ? 'local' : 'none', baseUrl };
  }
  const secretId = secretIdOf(typed) ? typed : await storeKey(services, label, key);
  return { auth: isLocal ? 'local' : 'api_key', baseUrl, secretId };
}

export function checkedServerUrl(provider: AccountProvider, baseUrl: string | undefined): string {
  try {
    return serverBaseUrl({ provider, baseUrl: baseUrl?.trim() });
  } catch (error) {
    throwBadRequest(errorText(error) || 'Enter a valid server URL.');
  }
}

function envFields({ outside }: Pick<Services, 'outside'>, provider: AccountProvider, envVar: string): KeyFields {
  if (providerOfKeyVariable(envVar) !== provider) {
    throwBadRequest('This environment variable holds no key for this provider.');
  }
  if (isLocalProvider(provider)) throwBadRequest('A local server needs no key.');
  if (!envKey({ auth: 'env', provider, envVar }, outside.env)) {
    throwBadRequest(`${envVar} is not set for Tamsel. Set it, restart Tamsel and try again.`);
  }
  return { auth: 'env', envVar };
}
