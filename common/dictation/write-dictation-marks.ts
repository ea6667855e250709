import { type MarkRange, normalizeMarks } from './marks.ts';
import { dictationEnd, dictationStart, writeUncertainMark } from './notation.ts';

/** The text with its stored marks written back into it. */
export function writeDictationMarks(text: string, marks: unknown): string {
  const { uncertain = [], dictated = [] } = normalizeMarks(text, marks) ?? {};
  const brackets = spansAround(dictated, uncertain).flatMap(({ start, end }) => [
    { start, end: start, mark: dictationStart },
    { start: end, end, mark: dictationEnd },
  ]);
  const places = uncertain.map(({ start, end, pct, alts }) => {
    const alternatives = alts.map((other) => ({ text: other.t, percent: other.pct }));
    return { start, end, mark: writeUncertainMark(text.slice(start, end), pct, alternatives) };
  });

  let marked = '';
  let copied = 0;
  for (const { start, end, mark } of [...brackets, ...places].sort((a, b) => a.start - b.start || a.end - b.end)) {
    marked += text.slice(copied, start) + mark;
    copied = end;
  }
  return marked + text.slice(copied);
}

/** Widens each span to hold every uncertain place it overlaps, and merges the spans that then touch. */
function spansAround(spans: MarkRange[], places: MarkRange[]): MarkRange[] {
  const placeAround = (at: number) => places.find(({ start, end }) => start < at && at < end);
  const merged: MarkRange[] = [];
  for (const span of spans) {
    const start = placeAround(span.start)?.start ?? span.start;
    const end = placeAround(span.end)?.end ?? span.end;
    const last = merged.at(-1);
    if (last && start <= last.end) last.end = end;
    else merged.push({ start, end });
  }
  return merged;
}
