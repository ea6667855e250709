import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { newId } from '../../../../common/ids.ts';
import { type FieldKind, fieldKinds, maxFieldChars, type SecretKind } from '../../../../common/records/secret.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { SecretRow, SecretStore } from './secret-store.ts';
import { type PreparedValue, prepareValue } from './secret-values.ts';

export interface FieldRequest {
  /** A field of the group, a secret that the group adopts, or the id for a new field. Without it, the name decides. */
  id?: string;
  field: string;
  kind: FieldKind | (string & {});
  /** Left out or empty, the stored value stays. */
  value?: string;
}

export interface PlannedField {
  id: string;
  field: string;
  kind: SecretKind;
  existing?: SecretRow;
  value?: PreparedValue;
}

const maxFields = 20;

/** `planned` are the requested fields in their order, `untouched` the kept ones that the request does not name. */
export function planFields(
  store: SecretStore,
  kept: SecretRow[],
  requests: readonly FieldRequest[],
): { planned: PlannedField[]; untouched: PlannedField[] } {
  const planned: PlannedField[] = [];
  for (const request of requests) {
    const next = planField(store, kept, request);
    if (planned.some(({ id }) => id === next.id)) throwBadRequest(`The field "${next.field}" is listed twice.`);
    planned.push(next);
  }
  const untouched = kept
    .filter((row) => !planned.some(({ id }) => id === row.id))
    .map((row) => ({ id: row.id, field: row.field ?? '', kind: row.kind, existing: row }));

  const all = [...untouched, ...planned];
  const twin = all.find(({ field }, index) => all.findIndex((other) => other.field === field) < index);
  if (twin) throwBadRequest(`Two fields are named "${cutText(twin.field, 40)}".`);
  if (all.length > maxFields) throwBadRequest('A group has at most 20 fields.');
  if (all.filter(({ kind }) => kind === 'totp').length > 1) throwBadRequest('A group holds at most one 2FA setup key.');
  return { planned, untouched };
}

function planField(store: SecretStore, kept: SecretRow[], request: FieldRequest): PlannedField {
  const field = request.field.trim();
  if (!/^[a-z][a-z0-9_-]{0,39}$/.test(field)) {
    throwBadRequest(
      `Field names start with a lower-case letter and use a–z, 0–9, "_" or "-" (at most 40): "${cutText(field, 40)}".`,
    );
  }
  const kind =
    fieldKinds.find((known) => known === request.kind) ?? throwBadRequest(`Unknown type for the field "${field}".`);
  const existing = request.id ? store.secret(request.id) : kept.find((row) => row.field === field);
  if (existing?.groupId && !kept.some(({ id }) => id === existing.id)) {
    throwBadRequest(`The field "${field}" belongs to another group.`);
  }
  if (existing && existing.kind !== kind) throwBadRequest(`The type of the field "${field}" is fixed.`);
  const value = request.value ?? '';
  if (typeof value !== 'string' || value.length > maxFieldChars) {
    throwBadRequest(`"${field}" must be text of at most 4096 characters.`);
  }
  if (!value && !existing) throwBadRequest(`The new field "${field}" needs a value.`);
  const id = existing?.id ?? (request.id || newId('sec'));
  try {
    return { id, field, kind, existing, value: value ? prepareValue(kind, value, field) : undefined };
  } catch (error) {
    return throwBadRequest(`"${field}": ${errorText(error)}`);
  }
}
