import { guarded } from '../../../../machine/log/log.ts';
import type { SecretVault } from '../secret-vault.ts';
import { readStored } from './read-stored.ts';
import type { SecretRow } from './secret-store.ts';

/**
 * Gives the function that puts a group and some secrets back as they are now, for a form's answer that fails after its
 * values were stored: what is new goes, and what was overwritten gets its old value again.
 */
export async function rememberEntries(
  vault: SecretVault,
  groupId: string,
  secrets: readonly { id: string }[],
): Promise<() => void> {
  const { store, options } = vault;
  const group = store.group(groupId);
  const before: { id: string; row?: SecretRow; stored?: string }[] = [];
  for (const { id } of secrets) {
    const row = store.secret(id);
    before.push({ id, row, stored: row && (await readStored(vault, row)) });
  }

  const restoreGroup = () => {
    if (!group) return store.group(groupId) && vault.removeGroup(groupId);
    store.putGroup(group, store.fieldsOf(groupId), []);
    vault.changed(groupId);
  };
  const restoreSecret = ({ id, row, stored }: (typeof before)[number]) => {
    if (!row) return vault.remove(id);
    store.putSecret(row);
    vault.teach(id, row.kind, stored);
    if (row.cipher && stored === undefined) vault.markUnreadable(id);
    vault.changed(id);
  };
  return () => {
    guarded(options.log, 'a secret group of a failed answer could not be removed', restoreGroup, { id: groupId });
    for (const secret of before) {
      const { id } = secret;
      guarded(options.log, 'a secret of a failed answer could not be removed', () => restoreSecret(secret), { id });
    }
  };
}
