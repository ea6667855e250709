import type { GroupKind, SecretKind } from '../../../../common/records/secret.ts';
import type { SecretVault } from '../secret-vault.ts';
import { otpauthUrl, readTotpStored } from '../totp/totp-key.ts';
import { effectiveRoute } from '../vault/filing.ts';
import type { GroupRow, SecretRow } from '../vault/secret-store.ts';

interface PlainField {
  id: string;
  field: string;
  kind: SecretKind;
  value?: string;
}

/** An entry with its values in the clear. */
export type PlainEntry = Pick<GroupRow, 'label' | 'description' | 'source' | 'tags'> & { route: string } & (
    | { group: true; kind: GroupKind; fields: PlainField[] }
    | { group: false; kind: SecretKind; value?: string }
  );

/** Nothing for an id that is no group and no secret of its own. It throws when this PC cannot decrypt a value. */
export async function readSecretEntry({ store, options }: SecretVault, id: string): Promise<PlainEntry | undefined> {
  const plainValue = async ({ cipher, kind }: SecretRow) => {
    if (!cipher) return undefined;
    const stored = await options.host.decrypt(cipher);
    return kind === 'totp' ? otpauthUrl(readTotpStored(stored)) : stored;
  };
  const group = store.group(id);
  if (group) {
    const fields: PlainField[] = [];
    for (const row of store.fieldsOf(id)) {
      fields.push({ id: row.id, field: row.field ?? '', kind: row.kind, value: await plainValue(row) });
    }
    return { ...wordsOf(group), group: true, kind: group.kind, fields };
  }
  const row = store.secret(id);
  if (!row || row.groupId) return undefined;
  return { ...wordsOf(row), group: false, kind: row.kind, value: await plainValue(row) };
}

function wordsOf(entry: GroupRow | SecretRow) {
  const { label, description, source, tags } = entry;
  return { label, description, source, tags, route: effectiveRoute(entry) };
}
