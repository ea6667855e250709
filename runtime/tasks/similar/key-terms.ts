import { comparedText, keywordsOf } from '../../../common/text/keywords.ts';
import { tellsLike } from '../../../common/text/unparted-words.ts';

const maxCountedOccurrences = 4;
const longWord = 6;
const lateInText = 0.7;

/** The words that say most about a text. Of too many, the repeated, the long and the late ones stay. */
export function keyTerms(text: string, most = 12): string[] {
  const words = keywordsOf(text).filter((word) => tellsLike(3, word) && !/^\d+$/.test(word));
  if (words.length <= most) return words;
  const folded = comparedText(text);
  return words
    .map((word) => ({ word, score: scoreOf(word, folded) }))
    .sort((a, b) => b.score - a.score)
    .slice(0, most)
    .map(({ word }) => word);
}

function scoreOf(word: string, folded: string): number {
  const occurrences = folded.split(word, maxCountedOccurrences + 1).length - 1;
  const isLate = folded.includes(word, Math.floor(folded.length * lateInText));
  return occurrences + (word.length >= longWord ? 1 : 0) + (isLate ? 1.5 : 0);
}
