import type { MarkedSpan } from '../../../../common/redaction/replace-spans.ts';
import { secretLabelPattern } from '../../../../common/secrets/secret-field-labels.ts';
import { minShortChars, minValueChars, readSpelled, shortSpelling } from './spelling.ts';
import { labelWindow, valueAfterLabel } from './value-after-label.ts';
import type { ValueHolders } from './value-holders.ts';

/** For a value that its label does not plainly introduce: it may be another number that only looks the same. */
const genericMark = '‹secret›';
const wordGoesOn = /^[\p{L}\p{N}]/u;
const lineGoesOn = /[ \t]+\p{L}/uy;

/** The PINs and codes of `short` that stand after the label of a secret field. */
export function shortAfterLabels(text: string, short: ValueHolders, markOf: (id: string) => string): MarkedSpan[] {
  if (short.isEmpty) return [];
  const labels = Array.from(text.matchAll(secretLabelPattern), ({ 0: label, index }) => ({
    start: index,
    end: index + label.length,
  }));
  const decided = new Map<number, MarkedSpan>();
  labels.forEach(({ end: labelEnd }, index) => {
    let last = index + 1;
    while ((labels[last]?.start ?? Number.POSITIVE_INFINITY) < labelEnd + labelWindow) last++;
    const place = valueAfterLabel(text, labelEnd, labels.slice(index + 1, last));
    if (!place || (decided.get(place.start)?.mark ?? genericMark) !== genericMark) return;
    const { start, direct } = place;
    const found = shortValueAt(text, start, short);
    if (!found) return;
    lineGoesOn.lastIndex = found.end;
    const mark = direct && !lineGoesOn.test(text) ? markOf(found.id) : genericMark;
    decided.set(start, { start, end: found.end, mark });
  });
  return [...decided.values()];
}

function shortValueAt(text: string, start: number, short: ValueHolders): { id: string; end: number } | undefined {
  if (/[\p{L}\p{N}]/u.test(text.charAt(start - 1))) return undefined;
  for (let length = minValueChars - 1; length >= minShortChars; length--) {
    const read = readSpelled(text, start, length, shortSpelling);
    const id = read && short.holderOf(read.value);
    if (read && id !== undefined && !wordGoesOn.test(text.slice(read.end, read.end + 2))) return { id, end: read.end };
  }
  return undefined;
}
