import { OstrelError } from '../../../../common/errors.ts';
import type { Services } from '../../../services.ts';
import { keySecretId } from './key-secrets.ts';

type Needs = Pick<Services, 'secrets' | 'accounts'>;
type KeyEnd = 'changed' | 'deleted';

/** Hears at once when an account's key, as it is now, is deleted or another one. Gives what ends the watch. */
export function watchKey(services: Needs, accountId: string, heard: (how: KeyEnd) => void): () => void {
  const value = sealedKey(services, accountId);
  if (!value) return () => {};
  return services.secrets.observe(() => {
    const now = sealedKey(services, accountId);
    if (now !== value) heard(now ? 'changed' : 'deleted');
  });
}

/** An account's key as the vault keeps it: another text for each value. */
export function sealedKey({ secrets, accounts }: Needs, accountId: string): string | undefined {
  const { secretId } = accounts.get(accountId) ?? {};
  return secretId && secrets.find(keySecretId(secretId))?.row.cipher?.toString();
}

/** Ends a call that works with that key. What failed with an old key says nothing of the new one (`newKey`). */
export function keyEnded(how: KeyEnd): OstrelError {
  const details = how === 'changed' ? { newKey: true } : { switchedOff: true };
  return new OstrelError('unavailable', `The API key of this call was ${how}.`, { details });
}
