import { countOf } from './cut-text.ts';

/** What a card shows at once on a phone, by characters and by lines. */
const maxShown = 900;
const maxLines = 16;

const blankLines = /(?<=^|\n)(?:[ \t]*\n){3,}/g;

/** A text in which no stretch of blank lines pushes out of sight what stands below it. */
export function foldBlankLines(text: string): string {
  return text.replace(blankLines, (lines) => `\n⟨${lines.split('\n').length - 1} blank lines⟩\n\n`);
}

/** How a long text begins and ends, and how much stands between. Nothing for one that is shown whole. */
export function foldLong(text: string): { start: string; left: string; end: string } | undefined {
  const lines = text.split('\n');
  if (text.length <= maxShown && lines.length <= maxLines) return undefined;
  const start = lines
    .slice(0, maxLines / 2)
    .join('\n')
    .slice(0, maxShown / 2);
  const end = lines
    .slice(-maxLines / 2)
    .join('\n')
    .slice(-maxShown / 2);
  const between = text.slice(start.length, Math.max(start.length, text.length - end.length)).replace(/^\n|\n$/g, '');
  const count = between.split('\n').length;
  return { start, left: count > 2 ? countOf(count, 'line') : countOf(between.length, 'character'), end };
}
