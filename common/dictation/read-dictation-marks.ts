import { type DictationMarks, type MarkRange, normalizeMarks, type UncertainMark } from './marks.ts';
import { dictationEnd, dictationStart, noReading, parseUncertainMark } from './notation.ts';

const anyMark = /⟦\?([^⟦⟧]*)⟧|⟦\/?Diktat⟧/g;

/** Takes the inline marks out of a text: the clean text, and the marks as ranges over it. */
export function readDictationMarks(marked: string): { text: string; marks?: DictationMarks } {
  const uncertain: UncertainMark[] = [];
  const dictated: MarkRange[] = [];
  let text = '';
  let copied = 0;
  let spanStart: number | undefined;

  for (const match of marked.matchAll(anyMark)) {
    const [mark, fields = ''] = match;
    text += marked.slice(copied, match.index);
    copied = match.index + mark.length;
    if (mark === dictationStart) {
      spanStart ??= text.length;
    } else if (mark === dictationEnd) {
      if (spanStart !== undefined && text.length > spanStart) dictated.push({ start: spanStart, end: text.length });
      spanStart = undefined;
    } else {
      const { reading, percent = 0, alternatives } = parseUncertainMark(fields);
      if (!reading || reading === noReading) continue;
      const alts = alternatives.map((other) => ({ t: other.text, pct: other.percent ?? 0 }));
      uncertain.push({ start: text.length, end: text.length + reading.length, pct: percent, alts });
      text += reading;
    }
  }
  text += marked.slice(copied);
  if (spanStart !== undefined) dictated.push({ start: spanStart, end: text.length });

  const marks = normalizeMarks(text, { uncertain, dictated });
  return marks ? { text, marks } : { text };
}
