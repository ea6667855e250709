import { oneLine } from './cut-text.ts';
import { foldText } from './fold-text.ts';
import { matchRanges } from './match-ranges.ts';
import { unpartedSign } from './unparted-sign.ts';
import { foldedWords, indexText, isUnparted } from './unparted-words.ts';

const minStem = 4;
/** A shorter word stands inside too many others. */
export const minInside = 4;
const sliceChars = 2000;
const longestWord = 100;
/** Where no blanks part them, a few signs. */
const snippetWords = new RegExp(String.raw`(?:${unpartedSign}{1,4}|(?:(?!${unpartedSign})\S)+) ?`, 'gu');
const suffixes = 'ierungen ierung ieren iert ationen ation ungen ing ies en er es ed e s n'.split(' ');

/** A light German and English stem of a folded word. */
export function stemWord(word: string): string {
  if (/\d/.test(word)) return word;
  const suffix = suffixes.find((ending) => word.endsWith(ending) && word.length - ending.length >= minStem);
  if (!suffix) return word;
  return word.slice(0, -suffix.length) + (suffix === 'ungen' ? 'ung' : '');
}

/** A typed "ae" for "ä" has to meet the folded "a" of the index. */
export function stemForms(word: string): string[] {
  return [...new Set([word, word.replace(/([aou])e/g, '$1')].map(stemWord))];
}

/** An FTS5 query of prefix terms, and of the further words that may stand for one; empty when the text has no words. */
export function ftsQuery(text: string, maxWords = 12, furtherWords: (form: string) => string[] = () => []): string {
  return foldedWords(text)
    .slice(0, maxWords)
    .map((word) =>
      stemForms(word).flatMap((form) => [`"${indexText(form)}"*`, ...furtherWords(form).map((term) => `"${term}"`)]),
    )
    .map((terms) => (terms.length > 1 ? `(${terms.join(' OR ')})` : terms.join('')))
    .join(' AND ');
}

/** Whether the text holds all words of the query; longer ones may also stand inside a word, as "konto" in "Girokonto". */
export function matchesQuery(text: string, query: string): boolean {
  const words = foldedWords(text);
  return foldedWords(query).every((wanted) => {
    const forms = stemForms(wanted);
    return beginsAny(words, forms) || isInAny(words, forms);
  });
}

export function searchSnippet(text: string, query: string, contextWords = 8): string {
  const line = oneLine(text);
  const at = firstFind(line, foldedWords(query));
  const from = Math.max(0, at - sliceChars);
  const words = [...line.slice(from, at + sliceChars).matchAll(snippetWords)];
  const found = words.findLastIndex(({ index }) => from + index <= at);
  const start = Math.max(0, found - contextWords);
  const end = found + contextWords + 1;
  const shown = words.slice(start, end).join('').trim();
  return `${from + start > 0 ? '…' : ''}${shown}${end < words.length ? '…' : ''}`;
}

/** Only the slice that holds a word is gone through sign by sign. */
function firstFind(line: string, wanted: string[]): number {
  for (let from = 0; from < line.length; from += sliceChars) {
    const slice = line.slice(from, from + sliceChars + longestWord);
    const folded = foldText(slice);
    const [find] = wanted.some((word) => folded.includes(word)) ? matchRanges(slice, wanted.join(' ')) : [];
    if (find) return from + find[0];
  }
  return 0;
}

function beginsAny(words: string[], beginnings: string[]): boolean {
  return words.some((word) => beginnings.some((beginning) => word.startsWith(beginning)));
}

function isInAny(words: string[], parts: string[]): boolean {
  return words.some((word) =>
    parts.some((part) => (part.length >= minInside || isUnparted(part)) && word.includes(part)),
  );
}
