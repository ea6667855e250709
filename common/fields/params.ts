// The readers behind the kinds of fields. They never coerce or trim.

import { OstrelError } from '../errors.ts';
import { isFileId } from '../ids.ts';
import { isGiven, isPlainObject, type JsonObject } from '../json.ts';

export type Params = JsonObject;

export interface StringOptions {
  max?: number;
  allowEmpty?: boolean;
  multiline?: boolean;
}

interface NumberOptions {
  integer?: boolean;
  min?: number;
  max?: number;
}

const maxListEntries = 200;
const controlCharacter = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

export function rejectParam(param: string, expected: string): never {
  throw new OstrelError('bad_request', `Invalid parameter "${param}": expected ${expected}.`, { details: { param } });
}

export function readParams(raw: unknown): Params {
  return readObject({ params: raw ?? {} }, 'params');
}

export function rejectUnknownParams(params: Params, allowed: readonly string[], prefix = 'params'): void {
  const unknown = Object.keys(params).find((key) => !allowed.includes(key));
  if (unknown !== undefined) rejectParam(`${prefix}.${unknown}`, oneOf(allowed));
}

export function readString(params: Params, key: string, options: StringOptions = {}): string {
  const { max = 10_000, allowEmpty = false, multiline = false } = options;
  const value = params[key];
  if (typeof value !== 'string') rejectParam(key, 'a string');
  if (!allowEmpty && !value.trim()) rejectParam(key, 'a non-empty string');
  if (value.length > max) rejectParam(key, `at most ${max} characters`);
  if (!multiline && /[\r\n]/.test(value)) rejectParam(key, 'a single line');
  return value;
}

/** Record ids, stamps, the fixed ids and prefixed ids with colons. */
export function isParamId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.:@-]{1,128}$/.test(value);
}

export function readId(params: Params, key = 'id'): string {
  const value = params[key];
  return isParamId(value) ? value : rejectParam(key, 'an id');
}

export function readFileId(params: Params, key = 'fileId'): string {
  const value = params[key];
  return isFileId(value) ? value : rejectParam(key, 'a file id');
}

export function readNumber(params: Params, key: string, { integer = true, min, max }: NumberOptions = {}): number {
  const value = params[key];
  if (typeof value !== 'number' || !Number.isFinite(value)) rejectParam(key, 'a number');
  if (integer && !Number.isInteger(value)) rejectParam(key, 'an integer');
  if (min !== undefined && value < min) rejectParam(key, `a number ≥ ${min}`);
  if (max !== undefined && value > max) rejectParam(key, `a number ≤ ${max}`);
  return value;
}

export function readBoolean(params: Params, key: string): boolean {
  const value = params[key];
  return typeof value === 'boolean' ? value : rejectParam(key, 'true or false');
}

export function readEnum<const T extends string>(params: Params, key: string, values: readonly T[]): T {
  return values.find((value) => value === params[key]) ?? rejectParam(key, oneOf(values));
}

export function readIdList(params: Params, key: string, max = maxListEntries): string[] {
  return readDistinct(params, key, max, isParamId, 'a list of ids');
}

export function readOptionalIdList(params: Params, key: string, max?: number): string[] | undefined {
  return isGiven(params[key]) ? readIdList(params, key, max) : undefined;
}

export function readMemberIds(params: Params, key: string, max = maxListEntries): string[] {
  return readDistinct(params, key, max, isMemberId, 'a list of member ids');
}

export function readList(params: Params, key: string, max = maxListEntries): unknown[] {
  const list = params[key];
  if (!Array.isArray(list)) rejectParam(key, 'a list');
  return list.length > max ? rejectParam(key, `at most ${max} entries`) : list;
}

export function readStringList(params: Params, key: string, { maxItems = 100, max = 200 } = {}): string[] {
  const list = params[key];
  if (!Array.isArray(list) || list.length > maxItems) rejectParam(key, `a list of at most ${maxItems} strings`);
  const fits = (entry: unknown) => typeof entry === 'string' && entry.length <= max && !controlCharacter.test(entry);
  return list.every(fits) ? list : rejectParam(key, `strings of at most ${max} characters`);
}

export function readObject(params: Params, key: string): Params {
  const value = params[key];
  return isPlainObject(value) ? value : rejectParam(key, 'an object');
}

/** Infinite for a value that has no JSON text. */
export function jsonTextLength(value: unknown): number {
  try {
    return JSON.stringify(value ?? null)?.length ?? Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

export function rejectOversizedParam(param: string, value: unknown, maxChars: number): void {
  if (jsonTextLength(value) > maxChars) rejectParam(param, `JSON data of at most ${Math.round(maxChars / 1024)} KB`);
}

function readDistinct(
  params: Params,
  key: string,
  max: number,
  fits: (id: unknown) => boolean,
  what: string,
): string[] {
  const list = params[key];
  if (!Array.isArray(list)) rejectParam(key, what);
  if (list.length > max) rejectParam(key, `at most ${max} entries`);
  return list.every(fits) ? [...new Set(list)] : rejectParam(key, what);
}

function isMemberId(value: unknown): boolean {
  return isParamId(value) || (typeof value === 'string' && /^ext:[^\u0000-\u001f\u007f]{0,156}$/.test(value));
}

function oneOf(values: readonly string[]): string {
  return `one of ${values.join(', ')}`;
}
