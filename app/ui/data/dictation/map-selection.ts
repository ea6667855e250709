import type { MarkRange } from '../../../../common/dictation/marks.ts';
import { clampRange, commonEnds } from './text-change.ts';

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
