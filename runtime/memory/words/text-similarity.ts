import { foldText, splitWords } from '../../../common/text/fold-text.ts';
import { foldForMatch, keywordsOf } from '../../../common/text/keywords.ts';
import { unpartedSign } from '../../../common/text/unparted-sign.ts';
import { isUnparted } from '../../../common/text/unparted-words.ts';

const longWords = new RegExp(String.raw`(?:(?!${unpartedSign})\p{L}){5,}`, 'gu');
const fewestLongWords = 5;
const stemLetters = 5;
const termsThatCover = 4;

/** The share of their keywords that two texts have in common. */
export function wordJaccard(first: string, second: string): number {
  const [a, b] = [keywordsOf(first), new Set(keywordsOf(second))];
  const shared = a.filter((word) => b.has(word)).length;
  return shared === 0 ? 0 : shared / (a.length + b.size - shared);
}

/**
 * The share of a text's long words that its source holds in some form. Nothing when they are too few to tell;
 * scripts without blanks have no such words.
 */
export function wordOverlapShare(source: string, text: string): number | undefined {
  const words = [...new Set(text.toLowerCase().match(longWords))];
  if (words.length < fewestLongWords) return undefined;
  const known = source.toLowerCase();
  return words.filter((word) => known.includes([...word].slice(0, stemLetters).join(''))).length / words.length;
}

const run = { letters: 24, signs: 8 };

/** Words that the text took over from its source as they stand there, in any script; of a short text all. Empty when there are none. */
export function copiedWords(source: string, text: string): string {
  const signsOf = (one: string) => splitWords(foldText(one)).join('');
  const from = signsOf(source);
  const into = signsOf(text);
  const least = Math.min(isUnparted(text) ? run.signs : run.letters, into.length);
  // A run of that length holds one of the pieces whole, wherever it begins.
  const piece = Math.ceil(least / 2);
  const pieces = new Map<string, number>();
  for (let at = 0; piece > 3 && at + piece <= into.length; at += piece) pieces.set(into.slice(at, at + piece), at);
  for (let found = 0; pieces.size > 0 && found + piece <= from.length; found++) {
    const at = pieces.get(from.slice(found, found + piece));
    if (at === undefined) continue;
    let [start, end] = [0, piece];
    while (start < at && into[at - start - 1] === from[found - start - 1]) start++;
    while (at + end < into.length && into[at + end] === from[found + end]) end++;
    if (start + end >= least) return into.slice(at - start, at + end);
  }
  return '';
}

/** Any four of a query's terms cover it fully. */
export function keyTermCoverage(terms: readonly string[], text: string): number {
  if (terms.length === 0) return 0;
  const words = keywordsOf(text);
  const found = terms.filter((term) => words.some((word) => word.startsWith(term))).length;
  return Math.min(1, found / Math.min(terms.length, termsThatCover));
}

export function mentionsAnyId(ids: readonly string[], text: string): boolean {
  if (ids.length === 0) return false;
  const words = spacedWords(text);
  return ids.some((id) => words.includes(spacedWords(id)));
}

/** Folded words between single blanks: one such text includes another only by whole words. */
export function spacedWords(text: string): string {
  return ` ${splitWords(foldForMatch(text)).join(' ')} `;
}
