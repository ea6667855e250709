import { asObjects } from '../json.ts';
import type { MarkRange } from './marks.ts';

const maxPasted = 50;

/**
 * Where pasted words stand in a person's line. The page sends the texts that were pasted as it was written: of one that was
 * changed since, all from its first line that is left to its last one. Stored marks are ranges already.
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
  for (const line of new Set(text.split('\n').map((one) => one.trim()))) {
    const start = line ? body.indexOf(line) : -1;
    if (start < 0) continue;
    const end = start + line.length;
    range = { start: Math.min(start, range?.start ?? start), end: Math.max(end, range?.end ?? end) };
  }
  return range;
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
