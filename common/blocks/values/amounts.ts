import { isPlainObject } from '../../json.ts';
import { joined } from '../../text/wording.ts';
import type { Money } from '../block.ts';
import { scalarText } from './loose-values.ts';
import { unclearProblem } from './numbers.ts';

/** A text stays as it was written: what the person says yes to is no reading of it. */
export function readAmount(written: unknown): Money | string | undefined {
  const amount = isPlainObject(written) ? written : { value: written };
  const value = amount.value ?? amount.amount;
  const currency = scalarText(amount.currency);
  if (typeof value === 'number' && Number.isFinite(value)) return currency ? { value, currency } : { value };
  return value === undefined ? undefined : joined(' ', [scalarText(value), currency]) || undefined;
}

export function amountText(amount: Money | string): string {
  return typeof amount === 'string' ? amount : joined(' ', [String(amount.value), amount.currency]);
}

/** What an agent is told of an amount that may be either of two. */
export function amountProblem(amount: Money | string = ''): string | undefined {
  if (typeof amount !== 'string') return undefined;
  return unclearProblem(amount.match(/\d[\d.,]*\d/g) ?? []);
}
