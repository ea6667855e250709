import { dropUndefined, type EachField, eachField } from '../../../../common/columns.ts';
import type { SecretFacts, SecretGroupInfo, SecretInfo } from '../../../../common/records/secret.ts';
import { effectiveRoute } from './filing.ts';
import type { GroupRow, ListedSecret } from './secret-store.ts';

type GroupOfSecret = NonNullable<SecretInfo['group']>;

export function secretInfo(row: ListedSecret, group: GroupRow | undefined, unreadable: boolean): SecretInfo {
  const ofSecret = {
    kind: row.kind,
    hint: (!unreadable && row.hint) || undefined,
    conversationId: row.conversationId ?? undefined,
    group: group && eachField<GroupOfSecret>({ id: group.id, label: group.label, kind: group.kind }),
    field: row.field ?? undefined,
    unreadable: unreadable || undefined,
  } satisfies EachField<Omit<SecretInfo, keyof SecretFacts>>;
  // Many keys behind a spread would take a hundred times as long.
  return dropUndefined(Object.assign(factsOf(row, group ?? row), ofSecret));
}

export function groupInfo(group: GroupRow): SecretGroupInfo {
  return dropUndefined({ ...factsOf(group, group), kind: group.kind });
}

/** `filed` has the route, tags and source: the entry itself, or the group of a field. */
function factsOf(entry: ListedSecret | GroupRow, filed: ListedSecret | GroupRow): SecretFacts {
  return {
    id: entry.id,
    label: entry.label,
    route: effectiveRoute(filed),
    createdAt: entry.createdAt,
    description: entry.description || undefined,
    tags: filed.tags.length > 0 ? filed.tags : undefined,
    source: filed.source || undefined,
    uses: entry.uses || undefined,
    lastUsedAt: entry.lastUsedAt ?? undefined,
    createdBy: entry.createdBy ?? undefined,
  } satisfies EachField<SecretFacts>;
}
