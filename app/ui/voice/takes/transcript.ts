import type { DictationMarks, MarkRange } from '../../../../common/dictation/marks.ts';
import { mergeMarks, moveRange } from '../../data/dictation/move-marks.ts';
import { clampRange } from '../../data/dictation/text-change.ts';

export interface Transcript {
  text: string;
  marks?: DictationMarks;
}

/** The pieces of one take as one text, with a blank between them. */
export function joinTranscripts(pieces: readonly Transcript[]): Transcript {
  let text = '';
  const all: Required<DictationMarks> = { uncertain: [], dictated: [] };
  for (const piece of pieces) {
    const words = piece.text.trim();
    if (!words) continue;
    const place = text ? text.length + 1 : 0;
    const lead = piece.text.length - piece.text.trimStart().length;
    const placed = <Range extends MarkRange>(ranges: readonly Range[] = []) =>
      ranges
        .map((range) => ({ ...range, ...clampRange(words, moveRange(range, -lead)) }))
        .filter(({ start, end }) => start < end)
        .map((range) => moveRange(range, place));
    all.uncertain.push(...placed(piece.marks?.uncertain));
    all.dictated.push(...placed(piece.marks?.dictated));
    text += text ? ` ${words}` : words;
  }
  const marks = mergeMarks(all.uncertain, all.dictated);
  return marks ? { text, marks } : { text };
}
