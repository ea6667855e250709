import { rewriteReferences } from '../../../../common/numbers/rewrite-references.ts';
import { isStamp } from '../../../../common/stamps.ts';

export type NewId = (id: string) => string;

/** What people wrote keeps its words. */
const freeText = ['text', 'body', 'title', 'name'];
const stamps = /(?<!\d|\d\.)\d+\.\d+\.\d+(?!\d|\.\d)/g;

/** For an address or the name of a record, where an id may stand behind anything. */
export function withNewIds(name: string, newId: NewId): string {
  return name.replace(stamps, newId);
}

export function namesId(name: string): boolean {
  return name.search(stamps) !== -1;
}

/** For a stored record, whose files stay as they are. */
export function movedRecord(value: unknown, newId: NewId): unknown {
  if (typeof value === 'string') return inReferences(value, newId);
  if (Array.isArray(value)) return value.map((item) => movedRecord(item, newId));
  if (value?.constructor !== Object) return value;
  const fields = Object.entries(value).map(([key, inner]) => [
    inReferences(key, newId),
    freeText.includes(key) ? inner : movedRecord(inner, newId),
  ]);
  return Object.fromEntries(fields);
}

function inReferences(text: string, newId: NewId): string {
  return rewriteReferences(text, { get: (id) => (isStamp(id) ? newId(id) : undefined) });
}
