import { keywordsOf } from '../../../common/text/keywords.ts';
import { idLikeTokens } from '../../tasks/similar/match-query.ts';
import { mentionsAnyId } from '../words/text-similarity.ts';

/** Enough of a forgotten text to know its copies by. */
export interface ForgetPrint {
  ids: string[];
  words: string[];
}

const maxIds = 8;
const maxWords = 40;
const manyWords = 6;
const shareOfMany = 0.6;

export function forgetPrint(texts: readonly string[]): ForgetPrint {
  const words = keywordsOf(texts.join('\n')).filter((word) => word.length >= 4 && !/^\d+$/.test(word));
  return { ids: [...new Set(texts.flatMap(idLikeTokens))].slice(0, maxIds), words: words.slice(0, maxWords) };
}

export function matchesPrint(text: string, prints: readonly ForgetPrint[]): boolean {
  if (mentionsAnyId([...new Set(prints.flatMap(({ ids }) => ids))], text)) return true;
  const held = new Set(keywordsOf(text));
  return prints.some(({ words }) => {
    const found = words.filter((word) => held.has(word)).length;
    return found > 0 && found / words.length >= (words.length >= manyWords ? shareOfMany : 1);
  });
}
