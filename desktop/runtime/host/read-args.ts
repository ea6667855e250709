import { isAbsolute } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';

const maxPathChars = 4_096;

export function shortText(value: unknown, max: number): string {
  return typeof value === 'string' && value.length <= max ? value : throwBadRequest('Invalid text.');
}

export function wholeNumber(value: unknown): number | undefined {
  return Number.isSafeInteger(value) ? (value as number) : undefined;
}

export function absolutePath(value: unknown, refusal: string): string {
  const fits = typeof value === 'string' && value.length <= maxPathChars && !value.includes('\0') && isAbsolute(value);
  return fits ? value : throwBadRequest(refusal);
}

/** The app's window, one display, or all of them. */
export function captureTarget(value: unknown): JsonObject {
  const { window, display } = isPlainObject(value) ? value : {};
  if (window === 'app') return { window };
  if (display === undefined || display === 'all' || wholeNumber(display) !== undefined) return { display };
  return throwBadRequest('Invalid display.');
}
