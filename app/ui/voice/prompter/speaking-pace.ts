import type { Cue } from '../../../../common/blocks/block.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { spokenWords } from './spoken-words.ts';

/** What came of a piece of speech. */
export interface HeardPiece {
  ms: number;
  text?: string;
  error?: string;
}

const paceWindowMs = 30_000;
const leastWords = 8;

/** Of the last half minute of speech, once that holds enough words. Pauses between the pieces do not count. */
export function wordsPerMinute(pieces: readonly HeardPiece[]): number | undefined {
  let words = 0;
  let ms = 0;
  for (let at = pieces.length - 1; at >= 0 && ms < paceWindowMs; at--) {
    const piece = pieces[at];
    const count = spokenWords(piece?.text ?? '').length;
    if (!piece || count === 0) continue;
    words += count;
    ms += Math.max(0, piece.ms);
  }
  return words >= leastWords && ms > 0 ? Math.round((words * minuteMs) / ms) : undefined;
}

/** The words per minute that a line of a voice-over asks for. */
export function linePace({ text, start, end }: Cue): number {
  const words = text.match(/[\p{L}\p{N}]+(?:['’-][\p{L}\p{N}]+)*/gu)?.length ?? 0;
  return end > start ? Math.round(((words / (end - start)) * 60) / 5) * 5 : 0;
}

export function paceHint(asked: number, spoken: number | undefined): string | undefined {
  if (!asked || !spoken) return undefined;
  if (spoken < 0.8 * asked) return 'a little faster';
  return spoken > 1.25 * asked ? 'a little slower' : undefined;
}
