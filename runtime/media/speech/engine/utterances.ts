import { audioLimits } from '../../../../common/sound/pcm.ts';
import type { SampleSpan } from './engine-process.ts';

const { sampleRate } = audioLimits;
const longest = 20 * sampleRate;

/** Joins stretches of speech into utterances of at most 20 s, parted at the longest pauses. */
export function groupSpeech(spans: SampleSpan[], length: number, padSeconds: number): SampleSpan[] {
  const speech = spans
    .map(({ start, end }) => ({ start: Math.max(0, start), end: Math.min(length, end) }))
    .filter(({ start, end }) => end > start)
    .sort((a, b) => a.start - b.start);
  const pad = Math.round(padSeconds * sampleRate);
  return splitAtPauses(speech).map(({ start, end }, at, all) => {
    const [before, after] = [all[at - 1], all[at + 1]];
    return {
      start: Math.max(start - pad, before ? Math.ceil((before.end + start) / 2) : 0),
      end: Math.min(end + pad, after ? Math.floor((end + after.start) / 2) : length),
    };
  });
}

function splitAtPauses(run: SampleSpan[]): SampleSpan[] {
  const [first, ...rest] = run;
  if (!first) return [];
  const whole = { start: first.start, end: Math.max(...run.map(({ end }) => end)) };
  if (rest.length === 0 || whole.end - whole.start <= longest) return [whole];
  const pauses = rest.map(({ start }, at) => start - (run[at]?.end ?? 0));
  const cut = pauses.indexOf(Math.max(...pauses)) + 1;
  return [...splitAtPauses(run.slice(0, cut)), ...splitAtPauses(run.slice(cut))];
}

/** Without a detector: pieces of at most 20 s, each cut at the quietest 50 ms of its last 4 s. */
export function quietPieces(samples: Float32Array): SampleSpan[] {
  const pieces: SampleSpan[] = [];
  let start = 0;
  while (samples.length - start > longest) {
    const end = quietestPoint(samples, start + longest - 4 * sampleRate, start + longest);
    pieces.push({ start, end });
    start = end;
  }
  return [...pieces, { start, end: samples.length }];
}

function quietestPoint(samples: Float32Array, from: number, to: number): number {
  const window = sampleRate / 20;
  let quietest = { point: to, energy: Infinity };
  for (let start = from; start < to; start += window) {
    let energy = 0;
    for (let at = start; at < start + window; at++) energy += (samples[at] ?? 0) ** 2;
    if (energy < quietest.energy) quietest = { point: start + window / 2, energy };
  }
  return quietest.point;
}
