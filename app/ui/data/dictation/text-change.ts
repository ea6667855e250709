import type { MarkRange } from '../../../../common/dictation/marks.ts';

export interface TextSelection extends MarkRange {
  focused?: boolean;
}

/** The lengths of the common beginning, and of the common end that does not overlap it. */
export function commonEnds(a: string, b: string): { prefix: number; suffix: number } {
  const shorter = Math.min(a.length, b.length);
  let prefix = 0;
  while (prefix < shorter && a[prefix] === b[prefix]) prefix++;
  let suffix = 0;
  while (suffix < shorter - prefix && a.at(-1 - suffix) === b.at(-1 - suffix)) suffix++;
  return { prefix, suffix };
}

/** The selection carried onto the new text; nothing when the change touches it. */
export function mapSelection<Given extends MarkRange>(old: string, next: string, selection: Given): Given | undefined {
  if (old === next) return selection;
  const { prefix, suffix } = commonEnds(old, next);
  const changeEnd = old.length - suffix;
  const delta = next.length - old.length;
  const { start, end } = clampRange(old, selection);
  // Where the inserted text ends like what follows the caret, it may as well have been inserted at the caret.
  const atCaret =
    start === end && changeEnd === prefix && next.slice(prefix, prefix + delta).endsWith(old.slice(start, prefix));
  if (changeEnd <= start || atCaret) return { ...selection, start: start + delta, end: end + delta };
  return prefix >= end ? selection : undefined;
}

export function clampRange({ length }: string, range: MarkRange): MarkRange {
  const start = Math.min(length, Math.max(0, range.start));
  return { start, end: Math.min(length, Math.max(start, range.end)) };
}
