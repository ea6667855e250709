import { asObjects } from '../json.ts';
import type { MarkRange } from './marks.ts';

const maxPasted = 50;
/** A word or, where no spaces part them (Thai, Japanese, Chinese), a character. */
const words = /[\u0e00-\u0e7f\u3040-\u9fff]|[^\s\u0e00-\u0e7f\u3040-\u9fff]+/g;

/**
 * Where pasted words stand in a person's line. The page sends the texts that were pasted as it was written: of one that was
 * changed since, all from the first words that are left to the last ones. Stored marks are ranges already.
 */
export function pastedIn(body: string, pasted: unknown): MarkRange[] {
  const given = Array.isArray(pasted) ? pasted.slice(0, maxPasted) : [];
  const stored = asObjects(given).flatMap(({ start, end }) =>
    typeof start === 'number' && typeof end === 'number' && start < end ? { start, end } : [],
  );
  const found = given.flatMap((text) => (typeof text === 'string' ? (rangeOf(body, text) ?? []) : []));
  return joined([...stored, ...found]);
}

/** For an edited text: of one that held pasted words before, any may be. `added` was pasted since. */
export function pastedAfterEdit(body: string, before: MarkRange[] | undefined, added: unknown): MarkRange[] {
  return before ? [{ start: 0, end: body.length }] : pastedIn(body, added);
}

function rangeOf(body: string, text: string): MarkRange | undefined {
  let range: MarkRange | undefined;
  const include = (start: number, end: number) => {
    range = { start: Math.min(start, range?.start ?? start), end: Math.max(end, range?.end ?? end) };
  };
  const changed = new Set<string>();
  for (const line of new Set(text.split('\n').map((one) => one.trim()))) {
    const start = line ? body.indexOf(line) : -1;
    if (start >= 0) include(start, start + line.length);
    else for (const { words } of rowsIn(line)) changed.add(words);
  }
  if (changed.size > 0) for (const { words, start, end } of rowsIn(body)) if (changed.has(words)) include(start, end);
  return range;
}

/** Fewer words in a row are anybody's. */
function rowsIn(text: string): (MarkRange & { words: string })[] {
  const all = [...text.matchAll(words)];
  return all.flatMap(({ 0: first, index: start }, at) => {
    const count = first > '\u0e00' ? 6 : 3;
    const row = all.slice(at, at + count);
    const last = row[count - 1];
    return last ? { words: row.join(' '), start, end: last.index + last[0].length } : [];
  });
}

function joined(ranges: readonly MarkRange[]): MarkRange[] {
  const all: MarkRange[] = [];
  for (const range of ranges.toSorted((a, b) => a.start - b.start)) {
    const last = all.at(-1);
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end);
    else all.push({ ...range });
  }
  return all;
}
