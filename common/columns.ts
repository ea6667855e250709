// Between records and database columns. None of these throws on bad stored data.
import { isPlainObject, tryParseJson } from './json.ts';

/** One result row, keyed by column name. */
export type Row = Record<string, unknown>;

export function parseJsonOr<T>(text: unknown, fallback: T): T {
  const value = typeof text === 'string' ? tryParseJson(text) : undefined;
  return value === undefined ? fallback : (value as T);
}

export function jsonList<T>(text: unknown): T[] {
  const value = parseJsonOr<unknown>(text, undefined);
  return Array.isArray(value) ? value : [];
}

export function jsonObject<T extends object>(text: unknown): T | undefined {
  const value = parseJsonOr<unknown>(text, undefined);
  return isPlainObject(value) ? (value as T) : undefined;
}

export function toJson(value: unknown): string {
  return JSON.stringify(value) ?? 'null';
}

export function jsonOrNull(value: object | undefined): string | null {
  return value ? toJson(value) : null;
}

export function boolToInt(value: unknown): 0 | 1 {
  return value ? 1 : 0;
}

export function intToBool(value: unknown): boolean {
  return value === 1 || value === 1n || value === true;
}

export function orUndefined<T>(value: T | null): T | undefined {
  return value ?? undefined;
}

export function numberOrUndefined(value: unknown): number | undefined {
  return value === null || value === undefined ? undefined : Number(value);
}

export function textOrUndefined(value: unknown): string | undefined {
  return value === null || value === undefined ? undefined : String(value);
}

export function orNull<T>(value: T | undefined): T | null {
  return value ?? null;
}

/**
 * A copy without the absent keys. Deleting them would leave an object that is slow to read and to spread. Its type comes
 * from where the copy goes, so that a stray field doesn't compile; where nothing there says it, name it.
 */
export function dropUndefined<T extends object>(record: NoInfer<T>): T {
  const kept = {} as T;
  // Assigned, a key "__proto__" out of somebody's JSON would become the copy's prototype.
  for (const key in record) if (record[key] !== undefined && key !== '__proto__') kept[key] = record[key];
  return kept;
}

/** A copy `satisfies` it only when it says of each field what becomes of it, of the optional ones too. */
export type EachField<T> = { [Name in keyof Required<T>]: T[Name] };

/** `dropUndefined` for what is read or copied field by field: a field that is added later doesn't compile until it stands here. */
export const eachField: <T extends object>(record: NoInfer<EachField<T>>) => T = dropUndefined;

/** `Object.assign` whose keys and values are checked against the target's type. */
export function setFields<Target extends object>(target: Target, fields: Partial<NoInfer<Target>>): void {
  Object.assign(target, fields);
}
