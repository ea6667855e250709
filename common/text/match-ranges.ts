import { escapeRegExp } from './escape.ts';
import { foldText } from './fold-text.ts';
import { foldWithPlaces } from './fold-with-places.ts';

type TextRange = [start: number, end: number];

/**
 * Where the query's words stand in a text, merged: those of two or more letters, and single signs that are words. A word
 * that starts one there is marked only so.
 */
export function matchRanges(text: string, query: string): TextRange[] {
  const words = foldText(query).match(/\S{2,}|\p{sc=Han}/gu) ?? [];
  if (words.length === 0) return [];
  const { folded, starts, ends } = foldWithPlaces(text);
  const found = words
    .flatMap((word) => placesOf(word, folded))
    .map(([start, end]): TextRange => [starts[start] ?? 0, ends[end - 1] ?? text.length]);
  const merged: TextRange[] = [];
  for (const [start, end] of found.sort(([a], [b]) => a - b)) {
    const last = merged.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else merged.push([start, end]);
  }
  return merged;
}

function placesOf(word: string, text: string): TextRange[] {
  const pattern = new RegExp(escapeRegExp(word), 'gu');
  const all = [...text.matchAll(pattern)].map(({ index, 0: found }): TextRange => [index, index + found.length]);
  const atWordStart = all.filter(([start]) => !/[\p{L}\p{N}]/u.test(text[start - 1] ?? ''));
  return atWordStart.length > 0 ? atWordStart : all;
}
