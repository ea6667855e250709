import type { Services } from '../../../services.ts';
import { keySecretId } from './key-secrets.ts';

/** Hears at once when an account's key, as it is now, is deleted or another one. Gives what ends the watch. */
export function watchKey(
  { secrets, accounts }: Pick<Services, 'secrets' | 'accounts'>,
  accountId: string,
  heard: (how: 'changed' | 'deleted') => void,
): () => void {
  const valueNow = () => {
    const { secretId } = accounts.get(accountId) ?? {};
    return secretId && secrets.find(keySecretId(secretId))?.row.cipher?.toString();
  };
  const value = valueNow();
  if (!value) return () => {};
  return secrets.observe(() => {
    const now = valueNow();
    if (now !== value) heard(now ? 'changed' : 'deleted');
  });
}
