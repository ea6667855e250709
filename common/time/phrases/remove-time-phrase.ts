import type { TimePhrase } from './parse-time-phrases.ts';

const leadingWord = /(?<![\p{L}\p{N}])(?:am|um|at|on|gegen|bis|ab|by|until|für|fuer|fur|for)\s+$/iu;

/** The text without the phrase, the word that led up to it and the punctuation this leaves dangling. */
export function removeTimePhrase(text: string, { start, end }: Pick<TimePhrase, 'start' | 'end'>): string {
  return `${text.slice(0, start).replace(leadingWord, '')} ${text.slice(end)}`
    .replace(/\s+/g, ' ')
    .replace(/ (?=[,.;:!?])/g, '')
    .replace(/([,;:])[,;:]+/g, '$1')
    .replace(/^[ ,.;:!?–—-]+|(?<![ ,;:–—-])[ ,;:–—-]+$/g, '');
}
