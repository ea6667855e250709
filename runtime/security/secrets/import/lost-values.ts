import type { SecretInfo } from '../../../../common/records/secret.ts';
import type { SecretVault } from '../secret-vault.ts';
import type { ImportedGroup, importedValue } from './imported-entry.ts';

/**
 * A vault from another PC names entries that it cannot open here. A file that brings their values back fills these: agents
 * and notes know them by their ids.
 */
export class LostValues {
  readonly #ids = new Map<string, string>();

  constructor(vault: SecretVault) {
    const secrets = vault.list();
    const groups = new Map<string, SecretInfo[]>();
    for (const secret of secrets) {
      const { group, unreadable, id, label, kind } = secret;
      if (group) groups.set(group.id, [...(groups.get(group.id) ?? []), secret]);
      else if (unreadable) this.#ids.set(keyOf(label, kind), id);
    }
    for (const [id, fields] of groups) {
      const [group] = fields.map((field) => field.group);
      if (group && fields.every(({ unreadable }) => unreadable))
        this.#ids.set(keyOf(group.label, group.kind, fields), id);
    }
  }

  /** Each only once: a second entry of that name is another one. */
  take(entry: ReturnType<typeof importedValue> | ImportedGroup): string | undefined {
    const key = keyOf(entry.label, entry.kind ?? '', 'fields' in entry ? entry.fields : []);
    const id = this.#ids.get(key);
    this.#ids.delete(key);
    return id;
  }
}

function keyOf(label: string, kind: string, fields: readonly Pick<SecretInfo, 'field' | 'kind'>[] = []): string {
  return JSON.stringify([label, kind, fields.map((each) => `${each.field} ${each.kind}`).sort()]);
}
