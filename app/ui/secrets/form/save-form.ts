import type { Sent } from '../../../../common/methods/methods.ts';
import { maxFieldChars, maxSecretChars } from '../../../../common/records/secret.ts';
import { changedFields } from '../../data/changed-fields.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { fieldLabel } from '../secret-labels.ts';
import type { FormTarget, GroupField, GroupForm, SecretFormState } from './form-state.ts';
import { fieldKey } from './form-state.ts';

/** Why the form cannot be saved yet. */
export function formProblem(form: SecretFormState, { secret, group }: FormTarget): string | undefined {
  if (!form.name.trim()) return 'Enter a name to save';
  if (!('fields' in form)) {
    if (form.value.length > maxSecretChars) return tooLong('The value', maxSecretChars);
    return secret || form.value ? undefined : 'Enter the value to save';
  }
  const filled = filledFields(form);
  const long = filled.find(({ value }) => value.length > maxFieldChars);
  if (long) return tooLong(long.field ? fieldLabel(long.field) : 'A value', maxFieldChars);
  const unnamed = filled.find(({ field }) => !fieldKey(field));
  if (unnamed) return `Name each field that has a value${unnamed.field.trim() && ', in letters from a to z'}`;
  return group || filled.length > 0 ? undefined : 'Enter a value to save';
}

function tooLong(what: string, most: number): string {
  return `${what} is too long to be kept whole: at most ${most.toLocaleString('en')} characters`;
}

export function saveForm(form: SecretFormState, target: FormTarget): Promise<unknown> {
  if ('fields' in form) return rpc.call('secrets.saveGroup', secretGroupParams(form, target));
  const kind = form.kind === target.secret?.kind ? undefined : form.kind;
  return rpc.call('secrets.save', { ...sharedParams(form, target), kind, value: form.value || undefined });
}

function secretGroupParams(form: GroupForm, target: FormTarget): Sent<'secrets.saveGroup'> {
  const fields = filledFields(form).map(({ id, field, kind, value }) => ({ id, field: fieldKey(field), kind, value }));
  const remove = form.fields.flatMap(({ id, removed }) => (id && removed ? id : []));
  return { ...sharedParams(form, target), fields, ...(target.group ? { remove } : { kind: form.kind }) };
}

/** Of a stored secret, only what the person changed. */
function sharedParams({ name, purpose }: SecretFormState, { secret, group, missing }: FormTarget) {
  const stored = secret ?? group;
  const texts = { label: name.trim(), description: purpose.trim() };
  const { label, description } = stored
    ? changedFields({ label: stored.label, description: stored.description ?? '' }, texts)
    : texts;
  return { id: (stored ?? missing)?.id, label, description, route: missing?.route };
}

function filledFields({ fields }: GroupForm): GroupField[] {
  return fields.filter(({ value, removed }) => value && !removed);
}
