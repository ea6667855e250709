/** A text that may mean either of two numbers, as "1,250" does: how to write each. */
export interface UnclearNumber {
  unclear: string;
}

export type DecimalMark = '.' | ',';

interface Digits {
  /** Plain, with a decimal point. */
  text: string;
  /** What stands before the decimals; nothing when the digits don't show it. */
  decimal?: DecimalMark;
  /** Their only mark may as well set thousands apart. */
  isUnclear?: boolean;
}

const longest = 100;
const writtenNumber = /^([+-]?)([\d.,\s'’]*\d)\s*([km%]?)$/i;
const exponents: Record<string, number> = { k: 3, m: 6 };
/** "1,234,567" and "12.34.567", but neither a date nor a version. */
const grouped = /^\d{1,3}([.,])(?:\d{2,3}\1)*\d{3}$/;

/** "€ 1.234,50", "2,5k", "40%". `decimal` is the mark that others by the same hand have before their decimals. */
export function readNumber(written: unknown, decimal?: DecimalMark): number | UnclearNumber | undefined {
  if (typeof written === 'number') return Number.isFinite(written) ? written : undefined;
  const [, sign, digits = '', suffix = ''] = partsOf(written);
  const read = readDigits(digits);
  if (!read) return undefined;
  const scaled = (text: string, exponent = 0) => Number(`${sign}${text}e${exponent}`);
  const exponent = exponents[suffix.toLowerCase()];
  const [value, other] = [read.text, read.text.replace('.', '')].map((text) => scaled(text, exponent));
  if (value === undefined || !Number.isFinite(value)) return undefined;
  if (read.isUnclear && !decimal) return unclear([other, value], read.decimal);
  // "5 m" are metres or minutes too, but "$5m" are millions.
  if (suffix === 'm' && !/\p{Sc}/u.test(String(written))) return unclear([value, scaled(read.text)], read.decimal);
  return read.isUnclear && read.decimal !== decimal ? other : value;
}

/** Of a postal code, a security code or an account: read as an amount, it would lose its first or last digits. */
export function isDigitCode(written: string): boolean {
  return /^\s*0\d/.test(written) || /\d{16}/.test(written.replace(/\D/g, ''));
}

/** What an agent is told of the first of these texts that may mean two numbers. */
export function unclearProblem(texts: readonly string[]): string | undefined {
  for (const text of texts) {
    const read = readNumber(text);
    if (typeof read === 'object') return `"${text}" may be ${read.unclear}: I write the one that I mean`;
  }
  return undefined;
}

/** Nothing when these texts show no mark before their decimals, or both. */
export function decimalMark(texts: readonly unknown[]): DecimalMark | undefined {
  const read = texts.flatMap((text) => readDigits(partsOf(text)[2] ?? '') ?? []);
  const [mark, ...others] = new Set(read.flatMap(({ decimal, isUnclear }) => (isUnclear ? [] : (decimal ?? []))));
  return others.length === 0 ? mark : undefined;
}

function partsOf(written: unknown): readonly string[] {
  if (typeof written !== 'string' || written.length > longest) return [];
  return (
    writtenNumber.exec(
      written
        .replace(/\p{Sc}/gu, '')
        .replace('−', '-')
        .trim(),
    ) ?? []
  );
}

function readDigits(written: string): Digits | undefined {
  const digits = written.replace(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, '');
  if (/^\d+$/.test(digits)) return { text: digits };
  const [, whole = '', mark, rest = ''] = /^([\d.,]*)([.,])(\d+)$/.exec(digits) ?? [];
  if (!mark) return undefined;
  const decimal = mark as DecimalMark;
  const text = `${whole.replace(/[.,]/g, '') || 0}.${rest}`;
  if (!/[.,]/.test(whole)) return { text, decimal, isUnclear: rest.length === 3 && /^[1-9]\d{0,2}$/.test(whole) };
  if (grouped.test(digits)) return { text: digits.replace(/[.,]/g, ''), decimal: decimal === '.' ? ',' : '.' };
  return grouped.test(whole) && !whole.includes(mark) ? { text, decimal } : undefined;
}

/** Each is written so that it has that meaning alone. */
function unclear(numbers: (number | undefined)[], mark: DecimalMark = '.'): UnclearNumber {
  const written = numbers.map((number) => String(number).replace(/^(-?[1-9]\d{0,2}\.\d{3})$/, '$10'));
  return { unclear: written.map((number) => number.replace('.', mark)).join(' or ') };
}
