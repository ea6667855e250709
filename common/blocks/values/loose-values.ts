// Readers for values of any type, as agents write them.
import { isGiven, isPlainObject, type JsonObject } from '../../json.ts';

const trueWords = ['true', 'yes', 'y', '1', 'on', 'ja'];
const falseWords = ['false', 'no', 'n', '0', 'off', 'nein'];
const maxSlugChars = 48;

export function scalarText(value: unknown): string | undefined {
  if (typeof value === 'string') return value.trim() || undefined;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : undefined;
}

/** The texts of a list or of a single value, without the empty ones. */
export function scalarTexts(value: unknown): string[] {
  return asList(value).flatMap((entry) => scalarText(entry) ?? []);
}

export function firstText(object: JsonObject, keys: string[]): string | undefined {
  return keys.map((key) => scalarText(object[key])).find(Boolean);
}

export function looseBoolean(value: unknown): boolean | undefined {
  if (typeof value === 'number') return value !== 0;
  const word = scalarText(value)?.toLowerCase() ?? '';
  if (trueWords.includes(word)) return true;
  return falseWords.includes(word) ? false : undefined;
}

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [value];
}

/** The objects of a list; a text or number in it becomes an object that holds it under `key`. */
export function objectList(value: unknown, key: string): JsonObject[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry): JsonObject[] => {
    if (typeof entry === 'string' || typeof entry === 'number') return [{ [key]: String(entry) }];
    return isPlainObject(entry) ? [entry] : [];
  });
}

export function itemsOf(source: JsonObject): unknown {
  return source.items ?? source.steps ?? source.entries ?? source.list ?? source.events;
}

export function cellText(value: unknown): string {
  if (!isGiven(value)) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

export function blockIdSlug(text: string): string {
  const slug = text.toLowerCase().replace(/[^a-z0-9_-]+/g, '-');
  // The look-behind keeps a long run of hyphens from being tried at each of its positions.
  return slug.replace(/^-+|(?<!-)-+$/g, '').slice(0, maxSlugChars) || 'block';
}
