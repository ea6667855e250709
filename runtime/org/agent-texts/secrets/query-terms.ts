import { splitWords } from '../../../../common/text/fold-text.ts';
import { comparedText, foldForMatch, keywordsOf } from '../../../../common/text/keywords.ts';
import { stemWord } from '../../../../common/text/search-text.ts';
import { keyTerms } from '../../../tasks/similar/key-terms.ts';
import { matchQuery } from '../../../tasks/similar/match-query.ts';

/** A text holds a phrase anywhere, a word as a whole, and a prefix term when one of its words has one of the starts. */
type QueryTerm = { phrase: string } | { word: string } | { starts: string[] };

const maxKeywords = 48;
const fromFirstToLastLetter = /[\p{L}\p{N}](?:.*[\p{L}\p{N}])?/u;
const addressLike = /[\p{L}\p{N}][.@/:][\p{L}\p{N}]/u;
const namedId = /^[(["'“„‘]*(?:secret:\/\/)?([\p{L}\p{N}_-]{3,})[)\]"'”“’.:]*$/u;

export function queryTerms(text: string): QueryTerm[] {
  const phrases = new Set<string>();
  const plain: string[] = [];
  for (const word of text.split(/\s+/)) {
    const bare = fromFirstToLastLetter.exec(foldForMatch(word))?.[0] ?? '';
    if (addressLike.test(bare) && !bare.startsWith('secret:')) phrases.add(bare);
    else plain.push(word);
  }
  const terms = [...Array.from(phrases, (phrase) => ({ phrase })), ...boundedKeywords(plain.join(' ')).map(wordTerm)];
  return terms.length > 0 ? terms : singleLetters(text).map((word) => ({ word }));
}

/** In lower case. */
export function namedIds(text: string): Set<string> {
  const pieces = text.toLowerCase().split(/[\s,;]+/);
  return new Set(pieces.flatMap((piece) => namedId.exec(piece)?.[1] ?? []));
}

/** A text as terms are sought in it. */
export interface FoldedText {
  folded: string;
  words: string[];
}

export function foldedText(text: string): FoldedText {
  return { folded: foldForMatch(text), words: splitWords(comparedText(text)) };
}

/** How many of the terms a text holds. */
export function heldTerms(terms: readonly QueryTerm[], { folded, words }: FoldedText): number {
  return terms.filter((term) => {
    if ('phrase' in term) return folded.includes(term.phrase);
    if ('word' in term) return words.includes(term.word);
    return words.some((word) => term.starts.some((start) => word.startsWith(start)));
  }).length;
}

function boundedKeywords(text: string): string[] {
  const keywords = keywordsOf(text);
  return keywords.length > maxKeywords ? keyTerms(text, maxKeywords) : keywords;
}

function wordTerm(word: string): QueryTerm {
  if (word.length < 3 || /^\d+$/.test(word)) return { word };
  return { starts: [word, stemWord(word), ...matchQuery(word).added] };
}

/** For names such as "X". */
function singleLetters(text: string): string[] {
  return [...new Set(splitWords(foldForMatch(text)))].filter((word) => /^[^ai]$/u.test(word));
}
