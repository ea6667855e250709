import type { FormField } from '../../../../../common/blocks/block.ts';
import { cellText } from '../../../../../common/blocks/values/loose-values.ts';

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

export function formFieldProblem({ kind, required }: FormField, value: FormValue): string | undefined {
  if (typeof value === 'boolean') return undefined;
  const text = value.trim();
  if (!text) return required ? 'Required' : undefined;
  if (kind === 'email' && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)) return 'Not an email address';
  if (kind === 'url' && !/^https?:\/\/\S+$/i.test(text)) return 'Not a link (http/https)';
  return kind === 'number' && !Number.isFinite(typedNumber(text)) ? 'Not a number' : undefined;
}

/** Nothing for a field that is left out of the answer. */
export function formFieldAnswer({ kind }: FormField, value: FormValue): FormValue | number | null | undefined {
  if (typeof value === 'boolean') return value;
  if (kind === 'secret') return value || undefined;
  if (kind === 'number') return value.trim() ? typedNumber(value.trim()) : null;
  return value.trim();
}

/** "1,5" is one and a half. "1,000" is one to some and a thousand to others, so it is no number. */
function typedNumber(text: string): number {
  return /^[+-]?[1-9]\d{0,2},\d{3}$/.test(text) ? Number.NaN : Number(text.replace(',', '.'));
}
