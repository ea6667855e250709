import { systemId } from '../../../../common/ids.ts';
import { toldApart } from '../../../../common/named.ts';
import type { Listed, SecretGroupInfo, SecretInfo } from '../../../../common/records/secret.ts';
import { groupFieldTemplates, secretRoutes } from '../../../../common/records/secret.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { dayMonth } from '../../../../common/time/format-time.ts';
import type { FormTarget, MissingSecret } from '../../secrets/form/form-state.ts';

/** A row of the page. */
export interface SecretEntry {
  id: string;
  /** Among namesakes with what tells it apart. */
  name: string;
  createdAt?: number;
  route: string;
  kind: string;
  description?: string;
  tags?: string[];
  source?: string;
  usedByApp?: boolean;
  /** What the person has to enter before agents can use it. */
  problem?: string;
  hint?: string;
  target: FormTarget;
}

const routeLabels = new Map([
  ['logins', 'Logins'],
  ['payment', 'Payment'],
  ['keys', 'Keys and tokens'],
  ['servers', 'Servers'],
  ['notes', 'Notes'],
]);

export function routeLabel(route: string): string {
  return routeLabels.get(route) ?? capitalized(route.replaceAll('-', ' '));
}

export function secretEntries(
  secrets: readonly Listed<SecretInfo>[],
  groups: readonly Listed<SecretGroupInfo>[],
  missing: readonly MissingSecret[],
): SecretEntry[] {
  const singles = secrets.filter(({ group, createdBy }) => !group && createdBy !== systemId);
  const fields = new Map(groups.map(({ id }): [string, SecretInfo[]] => [id, []]));
  for (const secret of secrets) if (secret.group) fields.get(secret.group.id)?.push(secret);
  const entries: SecretEntry[] = [
    ...singles.map(singleEntry),
    ...groups.map((group) => groupEntry(group, fields.get(group.id) ?? [])),
    ...missing.map(missingEntry),
  ];
  const savedOn = ({ createdAt }: SecretEntry) => (createdAt ? dayMonth(createdAt, undefined, 0) : undefined);
  const names = toldApart(entries, ({ name }) => name, [({ hint }) => hint, ({ source }) => source, savedOn]);
  return entries
    .map((entry, at) => ({ ...entry, name: names[at] ?? entry.name, route: entry.route || 'notes' }))
    .sort(
      (a, b) =>
        placeIn(secretRoutes, a.route) - placeIn(secretRoutes, b.route) ||
        a.route.localeCompare(b.route) ||
        a.name.localeCompare(b.name),
    );
}

function singleEntry(secret: Listed<SecretInfo>): SecretEntry {
  return { ...secret, name: secret.label, problem: secret.unreadable && 'Re-enter value', target: { secret } };
}

function groupEntry(group: Listed<SecretGroupInfo>, own: SecretInfo[]): SecretEntry {
  const order = groupFieldTemplates[group.kind].map(({ field }) => field);
  const fields = own.toSorted((a, b) => placeIn(order, a.field) - placeIn(order, b.field) || a.createdAt - b.createdAt);
  return {
    ...group,
    name: group.label,
    problem: fields.some(({ unreadable }) => unreadable) ? 'Re-enter unreadable fields' : undefined,
    hint: fields.find(({ field, hint }) => hint && (field === 'username' || field === 'number'))?.hint,
    target: { group, fields },
  };
}

function missingEntry(missing: MissingSecret): SecretEntry {
  return { ...missing, description: missing.purpose, problem: 'Value missing', target: { missing } };
}

/** What the order does not name comes after all that it names. */
function placeIn(order: readonly string[], name = ''): number {
  return order.includes(name) ? order.indexOf(name) : order.length;
}
