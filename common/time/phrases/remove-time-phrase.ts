import type { Stretch } from './token-groups.ts';

const leadingWord =
  /(?<![\p{L}\p{N}])(?:so|am|um|at|on(?:\s+the)?|gegen|bis(?:\s+spätestens)?|ab|by|until|für|fuer|fur|for|den|around)\s+$/iu;

/** The text without these places, the words that led up to them and the punctuation this leaves dangling. */
export function removeTimePhrase(text: string, ...places: Stretch[]): string {
  return places
    .sort((a, b) => b.start - a.start)
    .reduce((rest, { start, end }) => `${rest.slice(0, start).replace(leadingWord, '')} ${rest.slice(end)}`, text)
    .replace(/\(\s*\)/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/ (?=[,.;:!?])/g, '')
    .replace(/([,;:])[,;:]+/g, '$1')
    .replace(/^[ ,.;:!?–—-]+|(?<![ ,;:–—-])[ ,;:–—-]+$/g, '');
}
