import { dropUndefined } from '../../../../common/columns.ts';
import type { SecretFacts, SecretGroupInfo, SecretInfo } from '../../../../common/records/secret.ts';
import { effectiveRoute } from './filing.ts';
import type { GroupRow, SecretRow } from './secret-store.ts';

export function secretInfo(row: SecretRow, group: GroupRow | undefined, unreadable: boolean): SecretInfo {
  return dropUndefined({
    ...factsOf(row, group ?? row),
    kind: row.kind,
    hint: (!unreadable && row.hint) || undefined,
    conversationId: row.conversationId ?? undefined,
    group: group && { id: group.id, label: group.label, kind: group.kind },
    field: row.field ?? undefined,
    unreadable: unreadable || undefined,
  });
}

export function groupInfo(group: GroupRow): SecretGroupInfo {
  return dropUndefined({ ...factsOf(group, group), kind: group.kind });
}

/** `filed` has the route, tags and source: the entry itself, or the group of a field. */
function factsOf(entry: SecretRow | GroupRow, filed: SecretRow | GroupRow): SecretFacts {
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
  };
}
