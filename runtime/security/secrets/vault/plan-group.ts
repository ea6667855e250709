import { throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import { newId } from '../../../../common/ids.ts';
import { type GroupKind, groupKinds } from '../../../../common/records/secret.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { SecretVault } from '../secret-vault.ts';
import {
  guessRoute,
  maxDescriptionChars,
  maxLabelChars,
  maxTagChars,
  normalizeRoute,
  normalizeTags,
} from './filing.ts';
import { type FieldRequest, type PlannedField, planFields } from './plan-fields.ts';
import type { GroupRow, WrittenRow } from './secret-store.ts';
import { withoutValues } from './without-values.ts';

/** What is left out stays as it is stored. */
export interface SaveGroupRequest {
  /** An id that no group has makes a new one under it. */
  id?: string;
  label?: string;
  kind?: GroupKind | (string & {});
  description?: string;
  route?: string;
  tags?: readonly string[];
  source?: string;
  fields?: readonly FieldRequest[];
  /** Ids of the fields to delete. Without a kind, a list of them means a stored group, even when it is empty. */
  remove?: readonly string[];
}

interface GroupPlan {
  group: WrittenRow<GroupRow>;
  planned: PlannedField[];
  untouched: PlannedField[];
  remove: string[];
}

/** Checks the whole request and writes nothing. */
export function planGroup(vault: SecretVault, request: SaveGroupRequest, createdBy?: string): GroupPlan {
  const stored = vault.store.group(request.id);
  if (!stored && !request.kind && request.remove) throwNotFound('Group', { id: request.id });
  const kind = groupKind(request, stored);
  const label = (request.label ?? stored?.label ?? '').trim();
  if (!label || label.length > maxLabelChars) throwBadRequest('A group needs a name of at most 120 characters.');
  const description = (request.description ?? stored?.description ?? '').trim();
  if (vault.redact(description).length > maxDescriptionChars) {
    throwBadRequest('The description has at most 4000 characters.');
  }

  const storedFields = stored ? vault.store.fieldsOf(stored.id) : [];
  const remove = [...new Set(request.remove)];
  const kept = storedFields.filter(({ id }) => !remove.includes(id));
  if (kept.length + remove.length > storedFields.length) throwBadRequest('Only fields of this group can be removed.');
  const { planned, untouched } = planFields(vault.store, kept, request.fields ?? []);
  if (!stored && planned.length === 0) throwBadRequest('A group needs at least one field.');

  const holdsCard = [...planned, ...untouched].some((field) => field.kind === 'card');
  const guessed = guessRoute(kind, `${label} ${description}`, holdsCard ? 'card' : kind);
  const withoutNew = withoutValues(planned.flatMap(({ value, ...field }) => (value ? { ...field, ...value } : [])));
  const clean = (text: string, max: number) => cutText(vault.redact(withoutNew(text)), max);
  const group = {
    id: request.id || newId('sgr'),
    label: clean(label, maxLabelChars),
    kind,
    description: clean(description, maxDescriptionChars) || null,
    route: normalizeRoute(request.route) ?? stored?.route ?? guessed,
    tags: normalizeTags(request.tags ?? stored?.tags ?? []).map((tag) => clean(tag, maxTagChars)),
    source: request.source ?? stored?.source ?? null,
    createdAt: vault.options.clock.now(),
    createdBy: createdBy ?? null,
  };
  return { group, planned, untouched, remove };
}

function groupKind(request: SaveGroupRequest, stored: GroupRow | undefined): GroupKind {
  const kind = request.kind ?? stored?.kind ?? 'other';
  if (stored && kind !== stored.kind) throwBadRequest('The kind of a group is fixed after creation.');
  return (
    groupKinds.find((known) => known === kind) ??
    throwBadRequest('A group is a login, a card or another kind of group.')
  );
}
