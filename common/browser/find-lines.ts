import { cutText } from '../text/cut-text.ts';

const mostShown = 40;
const longestLine = 240;

/** The lines of a page's outline that hold all words of the query, and how many more there are. */
export function findLines(outline: readonly string[], query: string): { lines: string[]; more: number } {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const matches = outline
    .map((line) => line.trim())
    .filter((line) => line && words.every((word) => line.toLowerCase().includes(word)));
  const lines = matches.slice(0, mostShown).map(shortLine);
  return { lines, more: matches.length - lines.length };
}

/** Its ref stays: without one, the agent could not use what it has found. */
function shortLine(line: string): string {
  const [ref = ''] = /\[ref=\w+\]/.exec(line) ?? [];
  const short = cutText(line, longestLine);
  return short.includes(ref) ? short : `${cutText(line, longestLine - ref.length - 1)} ${ref}`;
}
