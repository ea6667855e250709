import type { DictationMarks, MarkRange } from '../../../../common/dictation/marks.ts';
import { mergeMarks, moveRange, shiftMarks } from './move-marks.ts';
import type { TextSelection } from './text-change.ts';
import { clampRange } from './text-change.ts';

interface MarkedText {
  text: string;
  marks?: DictationMarks;
}

const endsOpen = /[([{„“"'«‹¿¡]$/;
const beginsClosed = /^[.,;:!?)\]}»›…%]/;

/** Places spoken words at the selection, or at the end without a focused one, spaced and capitalised to fit. */
export function insertDictation(text: string, selection: TextSelection | undefined, piece: string) {
  const { start, end } = insertionRange(text, selection);
  let dictated = piece.trim();
  if (!dictated) return { text, offset: start, caret: start, dictated };
  let before = text.slice(0, start);
  const after = text.slice(end);
  if (/^$|[.!?…\n]\s*$/.test(before)) dictated = dictated.replace(/^./u, (first) => first.toLocaleUpperCase());
  if (beginsClosed.test(dictated)) before = before.replace(/[ \t]+$/, '');
  else if (/\S$/.test(before) && !endsOpen.test(before)) before += ' ';
  const gap = /^\S/.test(after) && !beginsClosed.test(after) && !endsOpen.test(dictated) ? ' ' : '';
  const offset = before.length;
  return { text: before + dictated + gap + after, offset, caret: offset + dictated.length, dictated };
}

/** As `insertDictation`, with the marks of both texts. All dictated words enter their field by it, whichever way they came. */
export function joinDictation({ text, marks }: MarkedText, selection: TextSelection | undefined, piece: MarkedText) {
  const { text: next, offset, caret, dictated } = insertDictation(text, selection, piece.text);
  if (!dictated) return { text, marks, caret };
  const { start, end } = insertionRange(text, selection);
  const carried = shiftMarks(text, next, marks, { start: Math.min(start, offset), end });
  const trimmed = piece.text.trim();
  const lead = piece.text.length - piece.text.trimStart().length;
  // A capital may be longer than its letter.
  const placed = (at: number) => offset + at + (at > 0 ? dictated.length - trimmed.length : 0);
  const own = (piece.marks?.uncertain ?? []).flatMap((mark) => {
    const range = clampRange(trimmed, moveRange(mark, -lead));
    return range.start < range.end ? { ...mark, start: placed(range.start), end: placed(range.end) } : [];
  });
  const ranges = [...(carried?.dictated ?? []), { start: offset, end: caret }];
  return { text: next, marks: mergeMarks([...(carried?.uncertain ?? []), ...own], ranges), caret };
}

/** A word of the person's own (`typed`) does not count as dictated. */
export function replaceUncertain({ text, marks }: MarkedText, index: number, word: string, typed = false) {
  const mark = marks?.uncertain?.[index];
  if (!mark || mark.end > text.length) return undefined;
  const next = text.slice(0, mark.start) + word + text.slice(mark.end);
  return { text: next, marks: shiftMarks(text, next, marks, mark, !typed), caret: mark.start + word.length };
}

/** The index of the uncertain mark at a caret, or -1. */
export function uncertainAt(marks: DictationMarks | undefined, position: number): number {
  return marks?.uncertain?.findIndex(({ start, end }) => start <= position && position <= end) ?? -1;
}

function insertionRange(text: string, selection: TextSelection | undefined): MarkRange {
  return selection?.focused ? clampRange(text, selection) : { start: text.length, end: text.length };
}
