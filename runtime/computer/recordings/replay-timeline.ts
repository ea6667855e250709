import { secondMs } from '../../../common/time/durations.ts';
import type { RecordedStroke } from '../../security/secrets/input-recording.ts';

export const longestReplayMs = 15 * secondMs;

/** A longer pause was the person thinking. */
const longestPauseMs = 1500;

export interface ReplayStroke {
  t: number;
  d: number;
  /** In pixels. */
  points: { x: number; y: number }[];
}

type Timed = Pick<RecordedStroke, 't' | 'd'>;

/** When each stroke starts as it is entered again. */
export function replayTimeline(strokes: readonly Timed[]): number[] {
  let start = 0;
  return strokes.map(({ t }, at) => {
    const before = strokes[at - 1];
    if (before) start += Math.min(Math.max(0, t - before.t), Math.max(1, before.d) + longestPauseMs);
    return start;
  });
}

export function replayDuration(strokes: readonly Timed[]): number {
  const starts = replayTimeline(strokes);
  return Math.max(0, ...strokes.map(({ d }, at) => (starts[at] ?? 0) + Math.max(1, d)));
}
