import { cutText, oneLine } from './cut-text.ts';

/** Control, direction, tag and blank-looking characters. Tab and line feed are shown by their effect. */
const unseen = /(?![\t\n])[\p{Cc}\p{Cf}\p{DI}\p{Zl}\p{Zp}\u2800]|(?! )\p{Zs}/gu;

/** Many scripts and emoji need these between two of their characters. */
const joined = /(?<=[^\u0000-\u02ff\s])(?:\u200c|\u200d|\ufe0f)/gu;

/** So many marks on one letter cover the lines above and below. */
const pile = /(?<=\p{M}{8})\p{M}+/gu;

/**
 * A text as it is: what would hide or turn round a part of it stands as its code, such as `⟨U+202E⟩`. The mark that some
 * programs want at the beginning of a file does neither.
 */
export function visibleText(text: string): string {
  const unmarked = text.replace(/^\ufeff/, '');
  const joiners = new Set(Array.from(unmarked.matchAll(joined), ({ index }) => index));
  return unmarked
    .replace(/\r\n/g, '\n')
    .replace(unseen, (char, index: number) => (joiners.has(index) ? char : `⟨U+${codeOf(char)}⟩`))
    .replace(pile, (marks) => `⟨${marks.length} marks⟩`);
}

/** The same on one line, where a mark stands for each line break. */
export function visibleLine(text: string, max: number): string {
  const lines = visibleText(text).split('\n').map(oneLine).filter(Boolean);
  return cutText(lines.join(' ⏎ '), max);
}

function codeOf(char: string): string {
  return (char.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0');
}
