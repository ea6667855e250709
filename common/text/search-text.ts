import { oneLine } from './cut-text.ts';
import { foldedWords } from './fold-text.ts';

const minStem = 4;
const suffixes = 'ierungen ierung ieren iert ationen ation ungen ing ies en er es ed e s n'.split(' ');

/** A light German and English stem of a folded word. */
export function stemWord(word: string): string {
  if (/\d/.test(word)) return word;
  const suffix = suffixes.find((ending) => word.endsWith(ending) && word.length - ending.length >= minStem);
  if (!suffix) return word;
  return word.slice(0, -suffix.length) + (suffix === 'ungen' ? 'ung' : '');
}

/** A typed "ae" for "ä" has to meet the folded "a" of the index. */
function stemForms(word: string): string[] {
  return [...new Set([word, word.replace(/([aou])e/g, '$1')].map(stemWord))];
}

/** An FTS5 query of prefix terms; empty when the text has no words. */
export function ftsQuery(text: string, maxWords = 12): string {
  return foldedWords(text)
    .slice(0, maxWords)
    .map((word) => stemForms(word).map((form) => `"${form}"*`))
    .map((terms) => (terms.length > 1 ? `(${terms.join(' OR ')})` : terms.join('')))
    .join(' AND ');
}

/** What `ftsQuery` would find, without an index. */
export function matchesQuery(text: string, query: string): boolean {
  const words = foldedWords(text);
  return foldedWords(query).every((wanted) => beginsAny(words, stemForms(wanted)));
}

export function searchSnippet(text: string, query: string, contextWords = 8): string {
  const words = oneLine(text).split(' ');
  const wanted = foldedWords(query);
  const found = words.findIndex((word) => beginsAny(foldedWords(word), wanted));
  const start = Math.max(0, found - contextWords);
  const end = Math.max(0, found) + contextWords + 1;
  return `${start > 0 ? '…' : ''}${words.slice(start, end).join(' ')}${end < words.length ? '…' : ''}`;
}

function beginsAny(words: string[], beginnings: string[]): boolean {
  return words.some((word) => beginnings.some((beginning) => word.startsWith(beginning)));
}
