import { escapeRegExp } from './escape.ts';

type TextRange = [start: number, end: number];

/** Where the query's words of two or more letters stand in a text, merged. A word that starts one there is marked only so. */
export function matchRanges(text: string, query: string): TextRange[] {
  const words = query.split(/\s+/).filter((word) => word.length >= 2);
  const merged: TextRange[] = [];
  for (const [start, end] of words.flatMap((word) => rangesOf(word, text)).sort(([a], [b]) => a - b)) {
    const last = merged.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else merged.push([start, end]);
  }
  return merged;
}

function rangesOf(word: string, text: string): TextRange[] {
  const pattern = new RegExp(escapeRegExp(word), 'giu');
  const all = [...text.matchAll(pattern)].map(({ index, 0: found }): TextRange => [index, index + found.length]);
  const atWordStart = all.filter(([start]) => !/[\p{L}\p{N}]/u.test(text[start - 1] ?? ''));
  return atWordStart.length > 0 ? atWordStart : all;
}
