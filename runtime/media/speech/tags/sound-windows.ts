import { clamp } from '../../../../common/clamp.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';
import type { SampleSpan } from '../engine/engine-process.ts';

const second = audioLimits.sampleRate;
const maxCells = 150;

/** Cuts a recording into cells. What is heard in the window around a cell counts for that cell. */
export function soundWindows(length: number): { hop: number; windows: { cell: SampleSpan; window: SampleSpan }[] } {
  const hop = Math.max(second, Math.ceil(length / maxCells / (second / 2)) * (second / 2));
  const windowLength = Math.min(10 * second, 2 * hop);
  const windows = Array.from({ length: Math.ceil(length / hop) }, (_, at) => {
    const cell = { start: at * hop, end: Math.min(length, (at + 1) * hop) };
    const centred = Math.round((cell.start + cell.end - windowLength) / 2);
    const start = clamp(centred, 0, length - windowLength);
    return { cell, window: { start, end: Math.min(length, start + windowLength) } };
  });
  return { hop, windows };
}
