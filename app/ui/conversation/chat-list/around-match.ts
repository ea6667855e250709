import { matchRanges } from '../../../../common/text/match-ranges.ts';

const leadIn = 16;

/** The text from shortly before what the query finds in it, so that a narrow row shows the find. */
export function previewAroundMatch(text: string, query: string): string {
  const start = matchRanges(text, query)[0]?.[0] ?? 0;
  if (start <= leadIn) return text;
  const blank = text.indexOf(' ', start - leadIn);
  return `…${text.slice(blank >= 0 && blank < start ? blank + 1 : start)}`;
}
