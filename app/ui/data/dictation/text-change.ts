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

export function clampRange({ length }: string, range: MarkRange): MarkRange {
  const start = Math.min(length, Math.max(0, range.start));
  return { start, end: Math.min(length, Math.max(start, range.end)) };
}
