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

export function formFieldProblem(field: FormField, value: FormValue): string | undefined {
  const { kind, required } = field;
  if (typeof value === 'boolean') return undefined;
  const text = value.trim();
  if (!text) return required ? 'Required' : undefined;
  if (kind === 'email' && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)) return 'Not an email address';
  if (kind === 'url' && !/^https?:\/\/\S+$/i.test(text)) return 'Not a link (http/https)';
  if (kind !== 'number' || isGivenNumber(field, text)) return undefined;
  if (!Number.isFinite(plainNumber(text))) return 'Not a number. Write it like 1200 or 1.5';
  return unclearNumber(text);
}

/** Nothing for a field that is left out of the answer. */
export function formFieldAnswer(field: FormField, value: FormValue): FormValue | number | null | undefined {
  if (typeof value === 'boolean') return value;
  if (field.kind === 'secret') return value || undefined;
  const text = value.trim();
  if (field.kind !== 'number') return text;
  if (!text) return null;
  // Left as the agent wrote it: only the agent knows what its text means.
  return unclearNumber(text) && typeof field.value !== 'number' ? text : plainNumber(text);
}

/** The agent filled it in, and the person left it. */
function isGivenNumber(field: FormField, text: string): boolean {
  return text === fieldStartValue(field) && Number.isFinite(plainNumber(text));
}

/** "1,5" is one and a half. */
function plainNumber(text: string): number {
  return Number(text.replace(',', '.'));
}

/** "12.000" is twelve to some and twelve thousand to others, and so is "12,000". Says how to write either. */
function unclearNumber(text: string): string | undefined {
  const [, whole, mark, digits = ''] = /^([+-]?[1-9]\d{0,2})([.,])(\d{3})$/.exec(text) ?? [];
  if (!whole) return undefined;
  const decimals = digits.endsWith('0') ? digits.replace(/0+$/, '') : `${digits}0`;
  return `Write ${whole}${digits} or ${decimals ? whole + mark + decimals : whole}`;
}
