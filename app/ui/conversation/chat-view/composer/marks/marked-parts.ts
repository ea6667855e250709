import type { MarkRange } from '../../../../../../common/dictation/marks.ts';

interface Part {
  text: string;
  /** The index of the mark that the text belongs to. */
  mark?: number;
}

/** The text in pieces. Of marks that overlap, only the first counts, and none that reaches beyond the text. */
export function markedParts(text: string, marks: readonly MarkRange[] = []): Part[] {
  const parts: Part[] = [];
  let done = 0;
  for (const [mark, { start, end }] of marks.entries()) {
    if (start < done || end > text.length || start >= end) continue;
    parts.push({ text: text.slice(done, start) }, { text: text.slice(start, end), mark });
    done = end;
  }
  // A last line break takes room only when something follows it.
  return [...parts, { text: text.slice(done) + (text.endsWith('\n') ? ' ' : '') }];
}
