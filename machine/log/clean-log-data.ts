import { systemErrorCode } from '../../common/errors.ts';
import { isGiven } from '../../common/json.ts';
import { redacted } from '../../common/redaction/redact-text.ts';
import { isSensitiveName } from '../../common/redaction/sensitive-names.ts';

export const tooDeep = '[…]';

const maxTextChars = 2000;
const maxDepth = 5;
const maxListItems = 50;

/** Bounds a log entry's fields and hides what stands under a sensitive name. `mask` sees each text before it is cut. */
export function cleanLogData(value: unknown, mask: (text: string) => string, depth = 0): unknown {
  if (typeof value === 'string') {
    const text = mask(value);
    return text.length > maxTextChars ? `${text.slice(0, maxTextChars)}…` : text;
  }
  if (typeof value !== 'object' || value === null) return value;
  if (depth >= maxDepth) return tooDeep;
  if (value instanceof Error) return { name: value.name, message: mask(value.message), code: systemErrorCode(value) };
  if (Array.isArray(value)) return value.slice(0, maxListItems).map((item) => cleanLogData(item, mask, depth + 1));
  return Object.fromEntries(
    Object.entries(value).map(([key, field]) => [
      key,
      isSecret(key, field) ? redacted : cleanLogData(field, mask, depth + 1),
    ]),
  );
}

function isSecret(key: string, value: unknown): boolean {
  return isGiven(value) && typeof value !== 'boolean' && isSensitiveName(key, 'app');
}
