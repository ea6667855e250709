import { isLocalProvider, providerOfKeyVariable } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Environment } from '../../../outside/addresses.ts';

export const maxKeyLength = 4096;

/** A key from the environment goes to its own provider's address only, never to a server that somebody named. */
export function envKey(
  { auth, provider, envVar, baseUrl }: Pick<Account, 'auth' | 'provider' | 'envVar' | 'baseUrl'>,
  env: Environment,
): string | undefined {
  if (auth !== 'env' || !envVar || baseUrl) return undefined;
  if (providerOfKeyVariable(envVar) !== provider || isLocalProvider(provider)) return undefined;
  const key = env[envVar]?.trim();
  return key && key.length <= maxKeyLength ? key : undefined;
}
