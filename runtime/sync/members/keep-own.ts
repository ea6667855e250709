import { canonicalJson } from '../../../common/canonical-json.ts';
import { jsonObject } from '../../../common/columns.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import type { SharedColumn } from '../../../common/records/shared-column.ts';
import { sharedColumns } from '../../../common/records/shared-columns.ts';
import { RowParts } from '../parts/row-parts.ts';
import { pick } from './record-for-member.ts';

/** Older than any change: on the member's other PCs, what they changed last of their own stays. */
const never = -Number.MAX_SAFE_INTEGER;

/** The company's word on a record that is `here` already, with all that is the member's own as it stands. */
export function keepOwn(table: 'conversations' | 'tasks', here: JsonObject, came: JsonObject): JsonObject {
  const state = { ...came };
  const times = { ...asObject(came.times) };
  for (const [column, entry] of Object.entries<SharedColumn>(sharedColumns[table])) {
    if (entry.own && here[column] !== undefined) {
      state[column] = here[column];
      times[RowParts.of(table)?.nameOf(column) ?? column] = never;
    }
    if (!entry.fields || column !== 'settings') continue;
    const [ours, theirs] = [here, came].map((row) => jsonObject<JsonObject>(row[column]) ?? {}) as [
      JsonObject,
      JsonObject,
    ];
    const isOwn = (name: string) => entry.fields?.[name]?.own || !entry.fields?.[name]?.member;
    const own = Object.keys({ ...ours, ...theirs }).filter(isOwn);
    for (const name of own) {
      delete theirs[name];
      times[`${column}.${entry.fields[name]?.with ?? name}`] = never;
    }
    state[column] = canonicalJson({ ...theirs, ...pick(ours, own) });
  }
  return { ...state, times };
}
