import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { SecretVault } from '../../../security/secrets/secret-vault.ts';
import { otpauthUrl, readTotpStored } from '../../../security/secrets/totp/totp-key.ts';
import type { GroupRow, SecretRow } from '../../../security/secrets/vault/secret-store.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import { openSealed } from '../open-sealed.ts';

/** A group of fields, or a secret that stands alone. */
export interface Entry {
  group?: GroupRow;
  rows: SecretRow[];
}

export function entryOf({ store }: Pick<SecretVault, 'store'>, key: string): Entry | undefined {
  const group = store.group(key);
  if (group) return { group, rows: store.fieldsOf(key) };
  const row = store.secret(key);
  return row && !row.groupId ? { rows: [row] } : undefined;
}

/** All but the values. `sealed` changes with them, and tells nothing of them. */
export function factsOf({ group, rows }: Entry): JsonObject {
  const [row] = rows;
  const { label, kind, description, tags, source, route } = (group ?? row) as GroupRow | SecretRow;
  return dropUndefined({
    group: group !== undefined,
    label,
    kind,
    description: description ?? '',
    tags,
    source: source || undefined,
    route: route || undefined,
    fields: group ? rows.map(({ id, field, kind: of }) => ({ id, field: field ?? '', kind: of })) : [],
    sealed: canonicalHash(rows.map(({ id, cipher }) => [id, cipher ? Buffer.from(cipher).toString('base64') : ''])),
  });
}

/** Nothing for an entry that this PC cannot open. Fails while the keyring opens nothing at all. */
export async function readWithValues({ options }: SecretVault, entry: Entry): Promise<JsonObject | undefined> {
  const values: (string | undefined)[] = [];
  for (const { cipher, kind } of entry.rows) {
    const text = cipher ? await openSealed(options.host, cipher) : undefined;
    if (cipher && text === undefined) return undefined;
    values.push(text !== undefined && kind === 'totp' ? otpauthUrl(readTotpStored(text)) : text);
  }
  const { fields, ...facts } = factsOf(entry);
  if (!entry.group) return dropUndefined({ ...facts, value: values[0] });
  return {
    ...facts,
    fields: (fields as JsonObject[]).map((field, at) => dropUndefined({ ...field, value: values[at] })),
  };
}

export function withoutValues(state: JsonObject): JsonObject {
  const { value: _, fields, ...facts } = state;
  const given = Array.isArray(fields) ? (fields as JsonObject[]) : [];
  return { ...facts, fields: given.map(({ value: __, ...field }) => field) };
}
