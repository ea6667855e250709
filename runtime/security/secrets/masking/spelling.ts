import { attempt } from '../../../../common/attempt.ts';
import { escapeHtml } from '../../../../common/text/escape.ts';

/** How a value may stand in a text: what may come between its characters, and whether letter case counts. */
export interface Spelling {
  /** 1 at the code of each separator. */
  separators: Uint8Array;
  /** How many separators may stand in a row. */
  maxGap: number;
  /** The values are in upper case, the text in any. */
  anyCase: boolean;
}

/** A shorter value is masked only after a label: on its own it would be found in ordinary words and numbers. */
export const minValueChars = 8;
export const minShortChars = 3;

const blanks = ' \t\u00a0\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u202f\u205f\u3000';
const valueSeparators = `${blanks}\v\f\u1680\u2028\u2029\ufeff./-`;
export const setupKeySeparators = `${blanks}-`;

export const exactSpelling = spelling('', 0);
/** A line break is no separator here, so it ends every value. */
export const looseSpelling = spelling(valueSeparators, 3);
export const shortSpelling = spelling(`${valueSeparators}\r\n`, 3);
export const setupKeySpelling = { ...spelling(setupKeySeparators, 2), anyCase: true };

/** As dumps and encoders print bytes: in groups, over several lines, in either case. */
export const encodedSpelling = { ...spelling(`${setupKeySeparators}\r\n:`, 3), anyCase: true };

function spelling(separators: string, maxGap: number): Spelling {
  const table = new Uint8Array(0x10000);
  for (const separator of separators) table[separator.charCodeAt(0)] = 1;
  return { separators: table, maxGap, anyCase: false };
}

/** The next `length` characters from `start` without their separators, and where they end; nothing across a wide gap. */
export function readSpelled(
  text: string,
  start: number,
  length: number,
  { separators, maxGap, anyCase }: Spelling,
): { value: string; end: number } | undefined {
  if (start + length > text.length) return undefined;
  if (maxGap === 0) return { value: text.slice(start, start + length), end: start + length };
  let value = '';
  let end = start;
  for (let gap = 0; value.length < length; end++) {
    if (end >= text.length || gap > maxGap) return undefined;
    gap = separators[text.charCodeAt(end)] ? gap + 1 : 0;
    if (gap === 0) value += text[end];
  }
  return { value: anyCase ? value.toUpperCase() : value, end };
}

export function compactValue(value: string): string {
  return value.replace(/[\s./-]+/g, '');
}

/** The value and its encodings, as far as they are long enough to be masked on their own. */
export function valueVariants(value: string): string[] {
  const bytes = Buffer.from(value);
  const encoded = (['base64', 'base64url', 'hex'] as const).map((encoding) => bytes.toString(encoding));
  // Half a surrogate pair has no URI form.
  const uriOf = (text: string) => attempt(() => encodeURIComponent(text)) ?? text;
  const uri = uriOf(value);
  const strictUri = uri.replace(/[!'()*]/g, (char) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`);
  // Tool results are turned into JSON before they are masked.
  const escaped = JSON.stringify(value).slice(1, -1);
  const backwards = [...value].reverse().join('');
  const variants = [value, ...encoded, uri, strictUri, uriOf(uri), escaped, escapeHtml(value), backwards];
  return [...new Set(variants)].filter((variant) => variant.length >= minValueChars);
}

/** What shows of the value when it is encoded together with the text around it. */
export function encodedWithin(value: string): string[] {
  const bytes = Buffer.from(value);
  const inBase64 = [0, 1, 2].map((before) => base64Within(bytes, before));
  const forAddresses = inBase64.map((form) => form.replaceAll('+', '-').replaceAll('/', '_'));
  const forms = [...inBase64, ...forAddresses, bytes.toString('hex')];
  // "-" is a separator there.
  const spelled = forms.map((form) => form.replaceAll('-', '').toUpperCase());
  // "12345678" is 31 32 33 34 and so on, which any list of numbers holds.
  return [...new Set(spelled)].filter((form) => form.length >= minValueChars && /\D/.test(form));
}

/** Three bytes become four characters, so those at either end hold bits of the neighbours. */
function base64Within(bytes: Buffer, before: number): string {
  const text = Buffer.concat([Buffer.alloc(before), bytes]).toString('base64');
  return text.slice(Math.ceil((before * 4) / 3), Math.floor(((before + bytes.length) * 4) / 3));
}
