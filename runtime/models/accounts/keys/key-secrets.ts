import { throwBadRequest } from '../../../../common/errors.ts';
import { secretHandle, secretIdOf } from '../../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { type KnowsUses, usesOfSecrets } from '../../../security/secrets/uses-of-secrets.ts';
import type { Services } from '../../../services.ts';
import { maxKeyLength } from './env-key.ts';

type Vault = Pick<Services, 'secrets' | 'log'>;

/** An account refers to its key by a handle or by the plain id. */
export function keySecretId(reference: string): string {
  return secretIdOf(reference) ?? reference;
}

export function handleOfKey(reference: string): string {
  return secretHandle(keySecretId(reference));
}

/** Nothing when the secret is gone or cannot be read on this PC. */
export function readKey({ secrets }: Vault, reference: string): Promise<string | undefined> {
  return secrets.useIfThere(keySecretId(reference));
}

/** What was typed into a key field: the key itself, or the handle of a stored one. */
export async function givenKey(services: Vault, given: string | undefined): Promise<string | undefined> {
  const text = given?.trim();
  if (!text || !secretIdOf(text)) return text ? firstChars(text, maxKeyLength) : undefined;
  return (
    (await readKey(services, text)) ||
    throwBadRequest(`No stored value for ${text}. Check the handle with the secrets list.`)
  );
}

/** Gives the new secret's id. */
export async function storeKey({ secrets }: Vault, label: string, value: string): Promise<string> {
  const hint = value.length > 8 ? value.slice(-4) : undefined;
  return (await secrets.save({ label: `${label} key`, kind: 'api_key', value, hint })).id;
}

/** Of an account that is gone. A secret that it only named by its handle stays, and so does one that something else works with. */
export function removeOwnKey(services: Vault & KnowsUses, reference: string | undefined): void {
  if (!reference || secretIdOf(reference)) return;
  guarded(services.log, 'account key not deleted', () => {
    if (!usesOfSecrets(services).has(reference)) services.secrets.remove(reference);
  });
}
