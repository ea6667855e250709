import type { SecretVault } from '../secret-vault.ts';
import type { SecretRow } from './secret-store.ts';

/**
 * A row's stored text, with no refusal rule and no use counted: for the runtime's own work, never for an agent.
 * Nothing when the row has no value or this PC cannot decrypt it.
 */
export async function readStored(vault: SecretVault, { cipher }: SecretRow): Promise<string | undefined> {
  try {
    return cipher ? await vault.options.host.decrypt(cipher) : undefined;
  } catch {
    return undefined;
  }
}
