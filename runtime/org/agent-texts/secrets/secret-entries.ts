import { dropUndefined } from '../../../../common/columns.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { ifBuilt } from '../../../not-built.ts';
import type { SecretFacts, SecretInfo } from '../../../security/secret-vault.ts';
import type { Services } from '../../../services.ts';
import { lookUp } from '../look-up.ts';

/** A secret, or a group of them, as the catalog shows it to agents. */
export interface SecretEntry extends SecretFacts {
  route: string;
  uses: number;
  /** Both only on a group. */
  fields?: { field: string; id: string }[];
  handles?: string;
}

const defaultRoute = 'notes';

const fieldOrder = new Map([
  ['login', ['username', 'password', 'totp']],
  ['card', ['number', 'expiry', 'cvc', 'holder']],
]);
const unknownFieldPosition = 99;

export function secretHandle(id: string): string {
  return `secret://${id}`;
}

/** The single secrets, then the groups. */
export function secretEntries(services: Services): SecretEntry[] {
  const vault = ifBuilt(services.secrets);
  const secrets = vault?.list() ?? [];
  const groups = lookUp(services, () => vault?.groups()) ?? [];
  return [...secrets.filter(({ group }) => !group).map(entryOf), ...groups.map((group) => groupEntry(group, secrets))];
}

/** Field by field, so that nothing else the vault knows of a secret, such as its hint, reaches an agent. */
function entryOf(facts: SecretFacts): SecretEntry {
  const { id, label, description, route, tags, source, kind, uses = 0, lastUsedAt } = facts;
  return dropUndefined({ id, label, description, route: route || defaultRoute, tags, source, kind, uses, lastUsedAt });
}

function groupEntry(group: SecretFacts, secrets: SecretInfo[]): SecretEntry {
  const known = fieldOrder.get(group.kind) ?? [];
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
