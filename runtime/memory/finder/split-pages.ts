import { firstChars } from '../../../common/text/cut-text.ts';

const maxPageChars = 6000;

interface Page {
  text: string;
  /** Its first and last line, counted from 1. */
  lines: { from: number; to: number };
}

/** Cuts along lines, and before a heading once a page is half full. An empty text is one empty page. */
export function splitPages(text: string): Page[] {
  const pages: Page[] = [];
  const lines = text
    .split(/\r?\n/)
    .flatMap((whole, index) => piecesOf(whole).map((line) => ({ line, number: index + 1 })));
  for (const { line, number } of lines) {
    const page = pages.at(-1);
    const size = page?.text.length ?? 0;
    const breaks = size + 1 + line.length > maxPageChars || (size >= maxPageChars / 2 && /^#{1,3}\s/.test(line));
    if (!page || (size > 0 && breaks)) pages.push({ text: line, lines: { from: number, to: number } });
    else {
      page.text += `\n${line}`;
      page.lines.to = number;
    }
  }
  return pages;
}

/** A line may be longer than a page: whoever dictates breaks none. */
function piecesOf(line: string): string[] {
  const pieces = [firstChars(line, maxPageChars)];
  for (let rest = line.slice(pieces[0]?.length); rest; ) {
    const piece = firstChars(rest, maxPageChars);
    pieces.push(piece);
    rest = rest.slice(piece.length);
  }
  return pieces;
}
