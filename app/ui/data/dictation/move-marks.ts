import type { DictationMarks, MarkRange, UncertainMark } from '../../../../common/dictation/marks.ts';
import { clampRange, commonEnds } from './text-change.ts';

// How the marks of dictated and uncertain words follow the edits of their text.

type Marks = DictationMarks | undefined;

const maxPlacesBack = 64;

export function mergeMarks(uncertain: readonly UncertainMark[], ranges: readonly MarkRange[]): Marks {
  const byStart = (a: MarkRange, b: MarkRange) => a.start - b.start;
  const dictated: MarkRange[] = [];
  for (const { start, end } of ranges.filter((range) => range.start < range.end).sort(byStart)) {
    const last = dictated.at(-1);
    if (last && start <= last.end) last.end = Math.max(last.end, end);
    else dictated.push({ start, end });
  }
  if (uncertain.length + dictated.length === 0) return undefined;
  return {
    ...(uncertain.length > 0 && { uncertain: uncertain.toSorted(byStart) }),
    ...(dictated.length > 0 && { dictated }),
  };
}

/** After `change` of the old text was replaced. With `extend`, a dictated range around it takes the new text in. */
export function shiftMarks(old: string, next: string, marks: Marks, change: MarkRange, extend = false): Marks {
  const delta = next.length - old.length;
  const inWord = (a?: string, b?: string) => /^[\p{L}\p{N}]{2}$/u.test(`${a ?? ''}${b ?? ''}`);
  const uncertain = (marks?.uncertain ?? []).flatMap((mark) => {
    const { start, end } = mark;
    if (end <= change.start) return end === change.start && inWord(old[end - 1], next[end]) ? [] : mark;
    if (start < change.end) return [];
    return start === change.end && inWord(next[start + delta - 1], old[start]) ? [] : moveRange(mark, delta);
  });
  const dictated = (marks?.dictated ?? []).flatMap(({ start, end }) => {
    if (end <= change.start) return { start, end };
    if (start >= change.end) return moveRange({ start, end }, delta);
    if (extend && start <= change.start && end >= change.end) return { start, end: end + delta };
    return [{ start, end: change.start }, moveRange({ start: change.end, end }, delta)];
  });
  return mergeMarks(uncertain, dictated);
}

/** Where letters repeat, an insertion or deletion fits several places: the one that spares most marks counts. */
export function remapMarks(old: string, next: string, marks: Marks): Marks {
  if (!marks || old === next) return marks;
  if (!next) return undefined;
  const { prefix, suffix } = commonEnds(old, next);
  const [removed, added] = [old.length - suffix - prefix, next.length - suffix - prefix];
  const placedAt = (start: number) => shiftMarks(old, next, marks, { start, end: start + removed });
  const score = (placed: Marks) => 1000 * (placed?.uncertain?.length ?? 0) - (placed?.dictated?.length ?? 0);
  let best = placedAt(prefix);
  if (removed > 0 && added > 0) return best;
  const longer = added > 0 ? next : old;
  for (let at = prefix - 1; at >= Math.max(0, prefix - maxPlacesBack); at--) {
    if (longer[at] !== longer[at + removed + added]) break;
    const placed = placedAt(at);
    if (score(placed) > score(best)) best = placed;
  }
  return best;
}

/** The marks of the part that is sent. A line that was dictated as a whole carries no dictated ranges. */
export function marksOfSent(text: string, marks: Marks, sent: string): Marks {
  if (!marks || !sent) return undefined;
  const offset = text.trimEnd().endsWith(sent) ? text.trimEnd().length - sent.length : text.indexOf(sent);
  if (offset < 0) return undefined;
  const uncertain = (marks.uncertain ?? [])
    .map((mark) => moveRange(mark, -offset))
    .filter(({ start, end }) => start >= 0 && end <= sent.length);
  const dictated = (marks.dictated ?? []).map((range) => clampRange(sent, moveRange(range, -offset)));
  const isDictated = (at: number) => dictated.some(({ start, end }) => start <= at && at < end);
  const whole = [...sent.matchAll(/\S/g)].every(({ index }) => isDictated(index));
  return mergeMarks(uncertain, whole ? [] : dictated);
}

export function moveRange<Range extends MarkRange>(range: Range, by: number): Range {
  return { ...range, start: range.start + by, end: range.end + by };
}
