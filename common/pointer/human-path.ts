import { clamp } from '../clamp.ts';
import { type HandMove, handMoves, samplesOfMove } from './hand-moves.ts';
import { difficulty, pickAlike } from './pick-alike.ts';
import type { Point, TimedPoint } from './timed-point.ts';

const longestMs = 8000;

interface HumanMove {
  from: Point;
  to: Point;
  targetSize: number;
  stepMs: number;
  pace: number;
  random: () => number;
}

/** What a hand needs to a target of this size, in milliseconds; short moves begin sooner. */
export function reachingTime(distance: number, targetSize: number): number {
  return 570.9 * Math.min(1, (distance / 120) ** 0.7) + 195.3 * difficulty(distance, Math.max(4, targetSize));
}

/** Two recorded moves of about this distance and target size, blended, and stretched from start to target. */
export function humanPath({ from, to, targetSize, stepMs, pace, random }: HumanMove): TimedPoint[] {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const distance = Math.hypot(dx, dy);
  const alike = { distance, targetSize, lengths: 0.45, efforts: 0.8 };
  const first = pickAlike(handMoves(), alike, random());
  const second = pickAlike(handMoves(), alike, random(), first);
  const share = random() < 0.6 ? 1 : random();
  const blend = (read: (move: HandMove) => number) => share * read(first) + (1 - share) * read(second);
  const side = (random() < 0.5 ? -1 : 1) * (0.85 + 0.3 * random());
  const slowness = Math.exp(blend((move) => Math.log(move.slowness)) + (random() - 0.5) * 0.12);
  const duration = clamp(reachingTime(distance, targetSize) * slowness * pace, 60, longestMs);

  const times = stepTimes(duration, stepMs, random);
  const at = (time: number) => Math.sqrt(Math.min(1, time / duration));
  const along = withinPast(
    times.map((time) => blend((move) => sampleAt(move.along, at(time)))),
    Math.min(0.2, 64 / distance),
  );
  const aside = withinAside(
    times.map((time) => side * blend((move) => sampleAt(move.aside, at(time)))),
    Math.min(0.3, 96 / distance),
  );
  const path = times.map((t, index) => {
    const [u = 1, w = 0] = [along[index], aside[index]];
    return { x: from.x + dx * u - dy * w, y: from.y + dy * u + dx * w, t };
  });
  return [...path.slice(0, -1), { ...to, t: Math.round(duration) }];
}

function stepTimes(duration: number, stepMs: number, random: () => number): number[] {
  const times: number[] = [];
  for (let time = 0; ; ) {
    time = Math.round(time + stepMs + (random() - 0.5) * 4);
    if (time >= duration - 1) return [...times, Math.round(duration)];
    if (time > (times.at(-1) ?? 0)) times.push(time);
  }
}

/** A smooth curve through the samples, read at a part of their row. */
function sampleAt(samples: readonly number[], part: number): number {
  const last = samplesOfMove - 1;
  const index = Math.min(last - 1, Math.floor(part * last));
  const g = part * last - index;
  const [p0 = 0, p1 = 0, p2 = 0, p3 = 0] = [-1, 0, 1, 2].map((step) => samples[clamp(index + step, 0, last)]);
  return p1 + 0.5 * g * (p2 - p0 + g * (2 * p0 - 5 * p1 + 4 * p2 - p3 + g * (3 * (p1 - p2) + p3 - p0)));
}

function withinAside(values: number[], limit: number): number[] {
  const factor = shrink(Math.max(...values.map(Math.abs)), limit);
  return values.map((value) => value * factor);
}

/** Bounds how far a path goes back behind its start, and beyond its target. */
function withinPast(values: number[], limit: number): number[] {
  const beyond = shrink(Math.max(...values) - 1, limit);
  const behind = shrink(-Math.min(...values), limit);
  return values.map((value) => (value > 1 ? 1 + (value - 1) * beyond : value < 0 ? value * behind : value));
}

function shrink(largest: number, limit: number): number {
  return largest > limit ? limit / largest : 1;
}
