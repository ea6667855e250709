import { asNumber, tryParseJson } from '../../common/json.ts';

type Span = readonly [first: number, last: number];

/** `in_spans(value, '[[first, last], …]')` in SQL, of spans in order. SQLite's own functions would read the list anew for each row. */
export function inSpans(): (value: unknown, list: unknown) => 0 | 1 {
  let known: unknown;
  let spans: readonly Span[] = [];
  return (value, list) => {
    if (list !== known) [known, spans] = [list, readSpans(list)];
    const at = Number(value);
    let [from, to] = [0, spans.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if ((spans[middle]?.[1] ?? 0) < at) from = middle + 1;
      else to = middle;
    }
    return (spans[from]?.[0] ?? Infinity) <= at ? 1 : 0;
  };
}

function readSpans(list: unknown): Span[] {
  const spans = typeof list === 'string' ? tryParseJson(list) : undefined;
  if (!Array.isArray(spans)) return [];
  return spans.map((span: unknown): Span => {
    const [first, last] = Array.isArray(span) ? span : [];
    return [asNumber(first) ?? Infinity, asNumber(last) ?? 0];
  });
}
