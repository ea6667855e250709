import { dropUndefined } from '../../common/columns.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';

export interface SecretField {
  name: string;
  label: string;
  domain?: string;
}

/** The fields of a form that ask for a password or key; none for any other widget. */
export function secretFormFields(widget: JsonObject | undefined): SecretField[] {
  const fields = widget?.type === 'form' && Array.isArray(widget.fields) ? widget.fields : [];
  const written = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
  return fields.filter(isPlainObject).flatMap(({ kind, name, label, domain }) => {
    if (kind !== 'secret' || typeof name !== 'string') return [];
    return dropUndefined({ name, label: written(label) ?? name, domain: written(domain) });
  });
}
