import { cutText } from '../text/cut-text.ts';

const mostShown = 40;
const longestLine = 240;

/** The lines of a page's outline that hold all words of the query, and how many more there are. */
export function findLines(outline: readonly string[], query: string): { lines: string[]; more: number } {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const matches = outline
    .map((line) => line.trim())
    .filter((line) => line && words.every((word) => line.toLowerCase().includes(word)));
  const lines = matches.slice(0, mostShown).map((line) => cutText(line, longestLine));
  return { lines, more: matches.length - lines.length };
}
