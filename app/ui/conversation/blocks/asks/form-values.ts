import type { FormField } from '../../../../../common/blocks/block.ts';
import { cellText } from '../../../../../common/blocks/values/loose-values.ts';
import { isDigitCode, readNumber } from '../../../../../common/blocks/values/numbers.ts';

export type FormValue = string | boolean;

export function fieldStartValue({ kind, value, options }: FormField, drafted?: unknown): FormValue {
  const given = drafted ?? value;
  if (kind === 'toggle') return given === true || given === 'true';
  const text = cellText(given);
  // A control that cannot show its value would send something that the person never saw.
  if (kind === 'select') return options?.includes(text) ? text : '';
  if (kind === 'date') return /^\d{4}-\d\d-\d\d/.exec(text)?.[0] ?? '';
  return kind === 'time' ? (/^\d\d:\d\d/.exec(text)?.[0] ?? '') : text;
}

export function formFieldProblem(field: FormField, value: FormValue): string | undefined {
  const { kind, required } = field;
  if (typeof value === 'boolean') return undefined;
  const text = value.trim();
  if (!text) return required ? 'Required' : undefined;
  if (kind === 'email' && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)) return 'Not an email address';
  if (kind === 'url' && !/^https?:\/\/\S+$/i.test(text)) return 'Not a link (http/https)';
  if (kind !== 'number') return undefined;
  const read = readNumber(text);
  if (read === undefined) return 'Not a number. Write it like 1200 or 1.5';
  // The agent filled it in, and the person left it.
  return typeof read === 'number' || text === fieldStartValue(field) ? undefined : `Write ${read.unclear}`;
}

/** Nothing for a field that is left out of the answer. */
export function formFieldAnswer(field: FormField, value: FormValue): FormValue | number | null | undefined {
  if (typeof value === 'boolean') return value;
  if (field.kind === 'secret') return value || undefined;
  const text = value.trim();
  if (field.kind !== 'number') return text;
  if (!text) return null;
  if (isDigitCode(text)) return text;
  const read = readNumber(text);
  // Left as the agent wrote it: only the agent knows what its text means.
  if (typeof read !== 'number') return typeof field.value === 'number' ? field.value : text;
  return read;
}
