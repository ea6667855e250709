import { isPlainObject } from '../../json.ts';
import type { Money } from '../block.ts';
import { scalarText } from './loose-values.ts';

const currencySymbols = [
  ['€', 'EUR'],
  ['$', 'USD'],
  ['£', 'GBP'],
  ['¥', 'JPY'],
] as const;
const defaultCurrency = 'EUR';
const currencyWord = /(?<![a-z])[a-z]{3}(?![a-z])/i;
/** Every letter but the k or m that scales the number before it, with the full stop of "ca.". */
const wordLetters = /(?!(?<=\d)[km](?!\p{L}))\p{L}\.?/giu;

const writtenNumber = /^([+-]?[\d.,\s]*\d)\s*([km%]?)$/i;
/** "1,234,567" and "1.234.567", but neither a date nor a version. */
const groupedThousands = /^[+-]?\d{1,3}([.,])(?:\d{2,3}\1)+\d{3}$/;
const exponents: Record<string, number> = { k: 3, m: 6 };

/** "€ 1.234,50", "2,5k", "40%". A lone comma is a decimal comma: "1,234" is 1.234. */
export function parseLooseNumber(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  if (typeof value !== 'string') return undefined;
  const [, digits, suffix = ''] = writtenNumber.exec(value.replace(/[€$£¥]/g, '').trim()) ?? [];
  if (!digits) return undefined;
  const number = Number(`${withDecimalPoint(digits.replace(/\s/g, ''))}e${exponents[suffix.toLowerCase()] ?? 0}`);
  return Number.isFinite(number) ? number : undefined;
}

export function parseMoney(written: unknown): Money | undefined {
  if (isPlainObject(written)) {
    const currency = scalarText(written.currency)?.toUpperCase().slice(0, 3);
    return money(parseLooseNumber(written.value) ?? parseLooseNumber(written.amount), currency);
  }
  if (typeof written !== 'string') return money(parseLooseNumber(written));
  const bySymbol = currencySymbols.find(([symbol]) => written.includes(symbol))?.[1];
  const currency = bySymbol ?? currencyWord.exec(written)?.[0].toUpperCase();
  return money(parseLooseNumber(written.replace(wordLetters, '')), currency);
}

function money(value: number | undefined, currency = defaultCurrency): Money | undefined {
  return value === undefined ? undefined : { value, currency };
}

function withDecimalPoint(digits: string): string {
  if (groupedThousands.test(digits)) return digits.replace(/[.,]/g, '');
  const decimalComma = digits.lastIndexOf(',') > digits.lastIndexOf('.');
  return decimalComma ? digits.replaceAll('.', '').replace(',', '.') : digits.replaceAll(',', '');
}
