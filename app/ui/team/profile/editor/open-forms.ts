import { isPlainObject } from '../../../../../common/json.ts';
import { typedMap } from '../../../data/storage/typed-map.ts';
import type { EditorForm } from './agent-patch.ts';

export interface OpenForm {
  /** As it was opened. */
  opened: EditorForm;
  form: EditorForm;
}

/** By agent. */
export const openForms = typedMap(
  'agent',
  (value): value is OpenForm => isPlainObject(value) && isForm(value.opened) && isForm(value.form),
);

function isForm(value: unknown): value is EditorForm {
  const isText = (field: string) => isPlainObject(value) && typeof value[field] === 'string';
  return ['name', 'role', 'instructions', 'voice'].every(isText) && isPlainObject((value as EditorForm).avatar);
}
