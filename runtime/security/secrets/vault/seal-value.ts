import type { SecretVault } from '../secret-vault.ts';
import { readStored } from './read-stored.ts';
import type { SecretRow } from './secret-store.ts';

/**
 * What is stored of a value. One that the row has already stays sealed as it is, for another seal counts as another value: turns
 * and calls that work with a key would end. PCs send whole entries to each other, also when only a name has changed.
 */
export async function sealValue(vault: SecretVault, row: SecretRow | undefined, text: string): Promise<Uint8Array> {
  const { host, staleCipher } = vault.options;
  if (row?.cipher && !staleCipher?.(row.cipher) && (await readStored(vault, row)) === text) return row.cipher;
  return host.encrypt(text);
}
