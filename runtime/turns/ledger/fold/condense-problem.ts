import { unpartedSign } from '../../../../common/text/unparted-sign.ts';
import { maxCondensedChars } from '../item-marks.ts';

const maxShare = 0.6;
const stemLength = 5;
const minLongWords = 5;

const numberPattern = /\d+(?:[.,:'’]\d+)+|\d{2,}/g;
const valuePattern = new RegExp(
  [
    String.raw`https?://[^\s)\]>"]+`,
    String.raw`\b[A-Za-z]:\\[^\s"]*`,
    String.raw`(?<![\p{L}\p{N}/.])(?:/[\p{L}\p{N}_.\-]+){2,}`,
    String.raw`\b[a-z]{2,}_[a-z0-9]{6,}\b`,
    numberPattern.source,
  ].join('|'),
  'gu',
);
/** Letters of scripts that part their words. */
const longWord = new RegExp(String.raw`(?:(?!${unpartedSign})\p{L}){5,}`, 'gu');

/** Why a short text may not stand in the original's place. */
export function condenseProblem(original: string, short: string): string | undefined {
  if (!short) return 'it is empty';
  if (short.length > maxCondensedChars) return 'it is longer than 4000 characters';
  if (short.length > maxShare * original.length) return 'it saves too little';
  const values = newValuesIn(original, short);
  if (values.length > 0) return `it names values the original lacks: ${values.slice(0, 3).join(', ')}`;
  const lower = original.toLowerCase();
  const words = [...new Set(short.toLowerCase().match(longWord))];
  const known = words.filter((word) => lower.includes(word.slice(0, stemLength)));
  if (words.length < minLongWords || 2 * known.length >= words.length) return undefined;
  return 'it is about something else: most of its words are not in the original';
}

/** The addresses, paths, ids and numbers that the short text has made up. */
function newValuesIn(original: string, short: string): string[] {
  const digitsOf = (number: string) => number.replace(/[.,'’ ]/g, '');
  const plain = (text: string) => text.toLowerCase().replace(/[\\/]+/g, '/');
  const numbers = new Set(original.match(numberPattern)?.map(digitsOf));
  const text = plain(original);
  const values = new Set(short.match(valuePattern)?.map((value) => value.replace(/[.,;:'’)]+$/, '')));
  return [...values].filter((value) => !numbers.has(digitsOf(value)) && !text.includes(plain(value)));
}
