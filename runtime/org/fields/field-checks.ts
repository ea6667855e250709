// Each check gives the clean value or refuses with a sentence that tells the person what to enter.

import { OstrelError } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { unturned } from '../../../common/text/unturned.ts';

export const nameMax = 80;
const settingsObjectMax = 20_000;

export function rejectField(message: string, field: string): never {
  throw new OstrelError('bad_request', message, { details: { field } });
}

export function checkName(value: unknown, label = 'name', max = nameMax): string {
  const name = typeof value === 'string' && !/[\u0000-\u001f]/.test(value) ? unturned(value).trim() : '';
  if (!name || name.length > max) rejectField(`Enter a ${label} with 1 to ${max} characters.`, label);
  return oneLine(name);
}

export function checkBoundedText(value: unknown, label: string, max: number): string {
  if (typeof value === 'string' && value.length <= max && !value.includes('\0')) return value;
  return rejectField(`The ${label} is too long or invalid.`, label);
}

export function checkSettingsObject(value: unknown, label: string): JsonObject {
  if (!isPlainObject(value)) rejectField(`Enter a valid ${label}.`, label);
  const text = JSON.stringify(value);
  if (text.length > settingsObjectMax) rejectField(`The ${label} is too large.`, label);
  return JSON.parse(text);
}
