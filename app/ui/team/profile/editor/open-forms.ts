import { isPlainObject } from '../../../../../common/json.ts';
import { typedMap } from '../../../data/storage/typed-map.ts';
import type { EditorForm } from './agent-patch.ts';

export interface OpenForm {
  /** As it was opened. */
  opened: EditorForm;
  form: EditorForm;
}

const isText = (value: unknown) => typeof value === 'string';
/** A form that an earlier version of the page has kept may lack a field. */
const fields: Record<keyof EditorForm, (value: unknown) => boolean> = {
  name: isText,
  role: isText,
  instructions: isText,
  avatar: isPlainObject,
  voice: isText,
};

/** By agent. */
export const openForms = typedMap(
  'agent',
  (value): value is OpenForm => isPlainObject(value) && isForm(value.opened) && isForm(value.form),
);

function isForm(value: unknown): value is EditorForm {
  return isPlainObject(value) && Object.entries(fields).every(([name, isField]) => isField(value[name]));
}
