import { isPlainObject } from './json.ts';

/** Compact JSON with the keys of every object in text order: equal values give equal text on every device. */
export function canonicalJson(value: unknown): string {
  return jsonForm(value) ?? 'null';
}

// Written as text, since an object would put keys that look like integers first whatever their order.
function jsonForm(value: unknown): string | undefined {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  if (!isPlainObject(value)) return JSON.stringify(value);
  const members: string[] = [];
  for (const key of Object.keys(value).sort()) {
    const text = jsonForm(value[key]);
    if (text !== undefined) members.push(`${JSON.stringify(key)}:${text}`);
  }
  return `{${members.join(',')}}`;
}
