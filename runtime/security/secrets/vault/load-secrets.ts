import type { SecretVault } from '../secret-vault.ts';
import { readStored } from './read-stored.ts';
import { textHint } from './secret-values.ts';

/** A value that cannot be decrypted is marked, and stops nothing. */
export async function loadSecrets(vault: SecretVault): Promise<void> {
  const { store, options } = vault;
  let count = 0;
  for (const row of store.oldestFirst()) {
    const { id, kind, cipher } = row;
    const plain = await readStored(vault, row);
    vault.teach(id, kind, plain);
    if (!cipher) continue;
    if (plain === undefined) {
      vault.markUnreadable(id);
      continue;
    }
    const hint = kind === 'text' ? (textHint(plain) ?? null) : row.hint;
    if (hint !== row.hint) store.setHint(id, hint);
    if (options.staleCipher?.(cipher) && (await rewrap(vault, id, cipher, plain))) count++;
  }
  if (count > 0) options.log?.info('secrets re-encrypted with the system keyring', { count });
}

/** On Linux the desktop's secure storage marks in this way what it sealed while no keyring was at hand. */
export function isStaleCipher(cipher: Uint8Array): boolean {
  return cipher.length > 3 && String.fromCharCode(...cipher.subarray(0, 3)) === 'v10';
}

/** The old cipher goes only for one that is better and has been seen to open. */
async function rewrap(vault: SecretVault, id: string, oldCipher: Uint8Array, plain: string): Promise<boolean> {
  const { host, log, staleCipher } = vault.options;
  try {
    const fresh = await host.encrypt(plain);
    if (staleCipher?.(fresh) || (await host.decrypt(fresh)) !== plain) return false;
    return vault.store.replaceCipher(id, oldCipher, fresh);
  } catch (error) {
    // The failure's own text may quote the value.
    log?.warn('secret not re-encrypted', { id, error: error instanceof Error ? error.name : 'error' });
    return false;
  }
}
