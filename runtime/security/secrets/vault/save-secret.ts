import { throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import { type SecretInfo, type SecretKind, secretKinds } from '../../../../common/records/secret.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { rulesOfKind } from '../kind-rules.ts';
import type { SecretVault } from '../secret-vault.ts';
import {
  guessRoute,
  maxDescriptionChars,
  maxLabelChars,
  maxTagChars,
  normalizeRoute,
  normalizeTags,
} from './filing.ts';
import { guardChange } from './guard-change.ts';
import { newSecretId } from './new-secret-id.ts';
import { sealValue } from './seal-value.ts';
import type { SecretRow, WrittenRow } from './secret-store.ts';
import { type PreparedValue, prepareValue } from './secret-values.ts';
import { withoutValues } from './without-values.ts';

/** What is left out stays as it is stored. */
export interface SaveSecretRequest {
  /** An id that no secret has makes a new one under it, with a label and a kind; without them, a stored one is meant. */
  id?: string;
  label?: string;
  kind?: SecretKind | (string & {});
  value?: string;
  hint?: string;
  route?: string;
  tags?: readonly string[];
  description?: string;
  source?: string;
  /** The group that gets it as a new field, and the field's name. */
  groupId?: string;
  field?: string;
  conversationId?: string;
  createdBy?: string;
}

export async function saveSecret(vault: SecretVault, request: SaveSecretRequest): Promise<SecretInfo> {
  const { kind, existing } = checkRequest(vault, request);
  const groupId = existing?.groupId ?? request.groupId;
  if (groupId) return saveField(vault, { ...request, kind }, groupId, existing);

  const value = request.value ? prepareValue(kind, request.value) : undefined;
  const cipher = value && (await sealValue(vault, existing, value.stored));
  // Planned after the wait: meanwhile another save may have taken the id or changed the row.
  const current = checkRequest(vault, request);
  if (current.existing?.groupId)
    return saveField(vault, { ...request, kind }, current.existing.groupId, current.existing);
  // Each kind is written, shown and hidden in its own way.
  if (value && current.kind !== kind) return saveSecret(vault, request);
  const row = planRow(vault, request, current, value);
  if (current.existing && !value) guardChange(vault, current.existing, row);
  vault.store.putSecret({ ...row, cipher: cipher ?? row.cipher });
  if (value || !current.existing) vault.teach(row.id, kind, value?.stored);
  vault.changed(row.id);
  return vault.info(vault.store.secret(row.id) ?? throwNotFound('Secret'));
}

function checkRequest(vault: SecretVault, request: SaveSecretRequest) {
  const existing = vault.store.secret(request.id);
  const { id, label: wanted = existing?.label, kind: kindName = existing?.kind } = request;
  if (id && !existing && !(wanted && kindName)) throwNotFound('Secret', { id });
  const label = wanted?.trim() || throwBadRequest('A secret needs a label.');
  if (label.length > maxLabelChars) throwBadRequest('A secret name may have at most 120 characters.');
  const kind =
    secretKinds.find((known) => known === kindName) ??
    throwBadRequest(`Unknown secret kind: ${cutText(String(kindName ?? 'none'), 20)}.`);
  const description = (request.description ?? existing?.description ?? '').trim();
  if (vault.redact(description).length > maxDescriptionChars) {
    throwBadRequest('A secret description may have at most 4000 characters.');
  }
  const changed = existing && existing.kind !== kind ? [existing.kind, kind] : [];
  if (!request.value && changed.some((either) => rulesOfKind(either).ownForm)) {
    throwBadRequest(
      'Changing a secret to or from a 2FA key, a text field or an input recording needs its value again.',
    );
  }
  return { label, kind, description, existing };
}

function planRow(
  vault: SecretVault,
  request: SaveSecretRequest,
  { label, kind, description, existing }: ReturnType<typeof checkRequest>,
  value: PreparedValue | undefined,
): WrittenRow<SecretRow> {
  const cleanerFor = (id: string) => {
    const withoutNew = withoutValues(value ? [{ id, kind, stored: value.stored }] : []);
    return (text: string, max: number) => cutText(vault.redact(withoutNew(text)), max);
  };
  const { store } = vault;
  const id =
    request.id ||
    newSecretId(store, store.ids('secrets'), store.ids('secret_groups'), cleanerFor('new')(label, Infinity));
  const clean = cleanerFor(id);
  const keptHint = value && existing && rulesOfKind(existing.kind).hintTells ? undefined : existing?.hint;
  return {
    id,
    label: clean(label, maxLabelChars),
    kind,
    cipher: existing?.cipher ?? null,
    hint: (request.hint && clean(request.hint, maxLabelChars)) ?? value?.hint ?? keptHint ?? null,
    description: clean(description, maxDescriptionChars),
    route: normalizeRoute(request.route) ?? existing?.route ?? guessRoute(kind, `${label} ${description}`),
    tags: normalizeTags(request.tags ?? existing?.tags ?? []).map((tag) => clean(tag, maxTagChars)),
    source: request.source ?? existing?.source ?? null,
    groupId: null,
    field: null,
    createdAt: vault.options.clock.now(),
    createdBy: request.createdBy ?? null,
    conversationId: request.conversationId ?? null,
  };
}

/** Route, tags and source go to the group; a field has no label or description of its own. */
async function saveField(
  vault: SecretVault,
  { id, kind, value, route, tags, source, ...request }: SaveSecretRequest & { kind: SecretKind },
  groupId: string,
  existing: SecretRow | undefined,
): Promise<SecretInfo> {
  const field = (existing?.field ?? request.field ?? '').trim();
  const { fields } = await vault.saveGroup({ id: groupId, route, tags, source, fields: [{ id, field, kind, value }] });
  return fields.find((saved) => saved.field === field) ?? throwNotFound('Secret');
}
