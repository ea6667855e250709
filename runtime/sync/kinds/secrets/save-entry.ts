import { asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { SecretKind } from '../../../../common/records/secret.ts';
import { guardsPayment, isPaymentSecret } from '../../../security/secrets/secret-refusal.ts';
import type { Services } from '../../../services.ts';
import { type Entry, entryOf } from './read-entry.ts';

/** Stores the entry as it came, with its values sealed anew. */
export async function saveEntry(
  { secrets, security }: Pick<Services, 'secrets' | 'security'>,
  key: string,
  state: JsonObject,
): Promise<{ staysInPayment: boolean }> {
  const stored = entryOf(secrets, key);
  const staysInPayment = guardsPayment(security.current()) && stored !== undefined && leavesPayment(stored, state);
  const filed = {
    id: key,
    label: asText(state.label),
    description: asText(state.description),
    tags: Array.isArray(state.tags) ? state.tags.map(String) : [],
    // Empty, for one that is left out would stay.
    source: asText(state.source),
    route: staysInPayment ? 'payment' : asText(state.route) || undefined,
  };
  if (!state.group) {
    await secrets.save({ ...filed, kind: asText(state.kind), value: asText(state.value) || undefined });
    return { staysInPayment };
  }
  const had = stored?.rows.map(({ id }) => id) ?? [];
  const fields = asObjects(state.fields)
    .filter(({ id, value }) => asText(value) || had.includes(asText(id)))
    .map(({ id, field, kind, value }) => ({
      id: asText(id) || undefined,
      field: asText(field),
      kind: asText(kind),
      value: asText(value) || undefined,
    }));
  const remove = had.filter((id) => !fields.some((field) => field.id === id));
  await secrets.saveGroup({ ...filed, kind: stored ? undefined : asText(state.kind), fields, remove });
  return { staysInPayment };
}

/** An agent of a milder PC may have taken payment data out of Payment. */
function leavesPayment({ group, rows: [row] }: Entry, state: JsonObject): boolean {
  if (!row) return false;
  // The fields of a group keep their kinds.
  const [before, after] = group ? (['text', 'text'] as const) : [row.kind, asText(state.kind) as SecretKind];
  const pays = (kind: SecretKind, route: string | null) => isPaymentSecret({ kind, groupKind: group?.kind, route });
  return pays(before, (group ?? row).route) && !pays(after, asText(state.route));
}
