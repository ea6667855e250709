export interface Span {
  start: number;
  end: number;
}

export interface MarkedSpan extends Span {
  mark: string;
}

/** Puts each span's mark in its place. A span that begins inside an earlier one is passed over. */
export function replaceSpans(text: string, spans: readonly MarkedSpan[]): string {
  let result = '';
  let from = 0;
  for (const { start, end, mark } of spans.toSorted((a, b) => a.start - b.start)) {
    if (start < from) continue;
    result += text.slice(from, start) + mark;
    from = end;
  }
  return result + text.slice(from);
}
