import type { RecordedStroke } from './recording.ts';

const longestPauseMs = 1500;

/** When each stroke begins on replay: long pauses are shortened. */
export function replayTimes(strokes: readonly Pick<RecordedStroke, 't' | 'd'>[]): number[] {
  const times: number[] = [];
  for (const [index, { t }] of strokes.entries()) {
    const before = strokes[index - 1];
    const gap = before ? Math.min(Math.max(0, t - before.t), Math.max(1, before.d) + longestPauseMs) : 0;
    times.push((times.at(-1) ?? 0) + gap);
  }
  return times;
}

export function replayDuration(strokes: readonly Pick<RecordedStroke, 't' | 'd'>[]): number {
  const times = replayTimes(strokes);
  return Math.max(0, ...strokes.map(({ d }, index) => (times[index] ?? 0) + Math.max(1, d)));
}
