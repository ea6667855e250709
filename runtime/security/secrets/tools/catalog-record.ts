import { dropUndefined } from '../../../../common/columns.ts';
import { textPortion } from '../../../../common/portion.ts';
import type { SecretInfo } from '../../../../common/records/secret.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import type { SecretEntry } from '../../../org/agent-texts/secrets/secret-entries.ts';

const maxShownDescription = 600;

/**
 * An entry as `secrets.list` shows it; one alone is shown whole. `members` are the secret itself, or the fields of the group to
 * show.
 */
export function catalogRecord(entry: SecretEntry, members: readonly SecretInfo[], isAlone = false) {
  const { id, label, description = '', kind, route, tags, source, lastUsedAt, uses } = entry;
  const max = isAlone ? Number.POSITIVE_INFINITY : maxShownDescription;
  const rest = (left: number) => `${left} more characters: secrets.list shows all when this entry alone fits the words`;
  return dropUndefined({
    id,
    name: label,
    description: textPortion(description, max, rest) || undefined,
    kind,
    route,
    tags,
    savedFrom: source,
    ...(entry.fields ? { fields: members.map(fieldRecord) } : { handle: secretHandle(id), hint: members[0]?.hint }),
    lastUsed: lastUsedAt === undefined ? undefined : new Date(lastUsedAt).toISOString(),
    used: uses || undefined,
  });
}

function fieldRecord({ field, id, kind, hint }: SecretInfo) {
  const codeHint = `fills the current ${Number.parseInt(hint ?? '', 10) || 6}-digit code`;
  return dropUndefined({ field, handle: secretHandle(id), kind, hint: kind === 'totp' ? codeHint : hint });
}
