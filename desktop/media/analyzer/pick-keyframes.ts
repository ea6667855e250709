import { asObject } from '../../../common/json.ts';
import { analyzerLimits } from './media-limits.ts';

export interface Sample {
  atMs: number;
  /** From the sample before it, 0 to 1. */
  change: number;
  dark: boolean;
}

export interface KeyframePick {
  atMs: number;
  scene: boolean;
}

export interface SamplesReport {
  durationMs: number;
  width: number;
  height: number;
  samples: Sample[];
}

const sceneChange = 0.12;

/** The opening shot, then the strongest changes of scene that lie apart, the rest spread evenly. */
export function pickKeyframes(samples: readonly Sample[], wanted: number): KeyframePick[] {
  const [first] = samples;
  const last = samples.at(-1);
  if (!first || !last || wanted < 1) return [];
  const span = last.atMs - first.atMs;
  const step = wanted > 1 ? span / (wanted - 1) : span;
  const picked = new Set<Sample>();
  const isScene = (sample: Sample) => sample !== first && sample.change >= sceneChange && !sample.dark;
  const penalty = ({ dark }: Sample) => (dark ? span + 1 : 0);
  const distance = (atMs: number) => Math.min(...[...picked].map((pick) => Math.abs(pick.atMs - atMs)));
  const pickLowest = (cost: (sample: Sample) => number) => {
    const left = samples.filter((sample) => !picked.has(sample));
    // Of equal ones the first in time.
    const [best] = left.map((sample) => ({ sample, cost: cost(sample) })).sort((a, b) => a.cost - b.cost);
    if (best) picked.add(best.sample);
    return best !== undefined;
  };

  const opening = samples.slice(0, Math.ceil(samples.length / 4)).find(({ dark }) => !dark) ?? first;
  picked.add(opening);
  for (const sample of samples.filter(isScene).sort((a, b) => b.change - a.change)) {
    if (picked.size < wanted && distance(sample.atMs) >= step / 2 && !picked.has(sample)) picked.add(sample);
  }
  for (let k = 1; k < wanted && picked.size < wanted; k++) {
    const target = first.atMs + k * step;
    if (distance(target) > step / 2) pickLowest((sample) => Math.abs(sample.atMs - target) + penalty(sample));
  }
  while (picked.size < wanted && pickLowest((sample) => penalty(sample) - distance(sample.atMs)));
  return samples
    .filter((sample) => picked.has(sample))
    .map((sample) => ({ atMs: sample.atMs, scene: sample !== opening && isScene(sample) }));
}

/** Nothing unless all of it holds. */
export function readSamplesReport(value: unknown): SamplesReport | undefined {
  const { durationMs, width, height, samples } = asObject(value);
  const { maxSide, samples: most } = analyzerLimits.keyframes;
  if (!isWhole(durationMs, 1, analyzerLimits.audio.maxDurationMs)) return undefined;
  if (!isWhole(width, 1, maxSide) || !isWhole(height, 1, maxSide)) return undefined;
  if (!Array.isArray(samples) || samples.length < 1 || samples.length > most) return undefined;
  const read: Sample[] = [];
  for (const sample of samples) {
    const { atMs, change, dark } = asObject(sample);
    if (!isWhole(atMs, (read.at(-1)?.atMs ?? -1) + 1, durationMs)) return undefined;
    if (typeof change !== 'number' || !(change >= 0 && change <= 1) || typeof dark !== 'boolean') return undefined;
    read.push({ atMs, change, dark });
  }
  return { durationMs, width, height, samples: read };
}

export function isWhole(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
}
