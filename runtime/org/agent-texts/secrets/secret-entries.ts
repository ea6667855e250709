import { dropUndefined } from '../../../../common/columns.ts';
import type {
  GroupKind,
  SecretFacts,
  SecretGroupInfo,
  SecretInfo,
  SecretKind,
} from '../../../../common/records/secret.ts';
import { groupFieldTemplates } from '../../../../common/records/secret.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import type { Services } from '../../../services.ts';
import { lookUp } from '../look-up.ts';

/** A secret, or a group of them, as the catalog shows it to agents. */
export interface SecretEntry extends Omit<SecretFacts, 'createdAt' | 'createdBy'> {
  kind: SecretKind | GroupKind;
  uses: number;
  /** This field and the next are set for groups only. */
  fields?: { field: string; id: string }[];
  handles?: string;
}

const unknownFieldPosition = 99;

const known = new WeakMap<Services, { version: number; entries: SecretEntry[] }>();

/** The single secrets, then the groups. Each turn asks, so they are read again only after a change. */
export function secretEntries(services: Services): readonly SecretEntry[] {
  const { version, used } = services.secrets.store;
  const kept = known.get(services);
  if (kept?.version === version) {
    if (used.size > 0) kept.entries = withUses(services, kept.entries);
    used.clear();
    return kept.entries;
  }
  const groups = lookUp(services, () => services.secrets.groups());
  const entries = readEntries(services, groups ?? []);
  // Without the groups, it would hide them until the next change.
  if (groups) {
    used.clear();
    known.set(services, { version, entries });
  }
  return entries;
}

function withUses({ secrets: { store } }: Services, entries: SecretEntry[]): SecretEntry[] {
  return entries.map((entry) => {
    const row = store.used.has(entry.id) ? (store.secret(entry.id) ?? store.group(entry.id)) : undefined;
    return row ? { ...entry, uses: row.uses, lastUsedAt: row.lastUsedAt ?? undefined } : entry;
  });
}

function readEntries(services: Services, groups: SecretGroupInfo[]): SecretEntry[] {
  const secrets = services.secrets.list();
  return [...secrets.filter(({ group }) => !group).map(entryOf), ...groups.map((group) => groupEntry(group, secrets))];
}

/** Field by field, so that nothing else the vault knows of a secret, such as its hint, reaches an agent. */
function entryOf(facts: SecretInfo | SecretGroupInfo): SecretEntry {
  const { id, label, description, route, tags, source, kind, uses = 0, lastUsedAt } = facts;
  return dropUndefined({ id, label, description, route, tags, source, kind, uses, lastUsedAt });
}

function groupEntry(group: SecretGroupInfo, secrets: SecretInfo[]): SecretEntry {
  const known = groupFieldTemplates[group.kind].map(({ field }) => field);
  const position = (field: string) => (known.includes(field) ? known.indexOf(field) : unknownFieldPosition);
  const fields = secrets
    .filter((secret) => secret.group?.id === group.id)
    .map(({ field, id }) => ({ field: field || 'field', id }))
    .sort((a, b) => position(a.field) - position(b.field) || compareText(a.field, b.field));
  return {
    ...entryOf(group),
    fields,
    handles: fields.map(({ field, id }) => `${field} ${secretHandle(id)}`).join(', '),
  };
}
