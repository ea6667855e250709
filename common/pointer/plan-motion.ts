import { clamp } from '../clamp.ts';
import { throwBadRequest } from '../errors.ts';
import { eased, type HandMove, handMoves, samplesOfMove } from './hand-moves.ts';
import { difficulty, pickAlike } from './pick-alike.ts';
import { seededRandom } from './seeded-random.ts';
import { type MotionStyle, motionStyles, type Point, type TimedPoint } from './timed-point.ts';

interface MotionOptions {
  style?: MotionStyle;
  /** Of the target, in pixels. */
  targetSize?: number;
  seed?: number;
  /** A factor on the time: 1 is the speed of a hand, 0.5 twice as fast. */
  pace?: number;
  stepMs?: number;
}

/** How a pointer goes from here to there. The last point is the target itself. */
export function planMotion(from: Point, to: Point, options: MotionOptions = {}): TimedPoint[] {
  if (!isFinitePoint(to)) throw new RangeError('planMotion: the target must be a finite point.');
  const { style = 'human' } = options;
  const distance = isFinitePoint(from) ? Math.hypot(to.x - from.x, to.y - from.y) : 0;
  if (!(distance >= 1 && distance < Infinity) || !['glide', 'human'].includes(style)) return [{ ...to, t: 0 }];

  const targetSize = Math.max(4, finite(options.targetSize, 24));
  const pace = clamp(finite(options.pace, 1), 0.25, 4);
  const stepMs = Math.max(4, finite(options.stepMs, style === 'glide' ? 12 : 8));
  if (style === 'human') {
    const random = seededRandom(finite(options.seed, fixedSeed(from, to)));
    return humanPath({ from, to, targetSize, stepMs, pace, random });
  }
  const duration = Math.round(Math.min(300, 60 + 50 * Math.log2(distance / targetSize + 1)) * pace);
  return glidePath(from, to, duration, stepMs);
}

/** A short curve, bent a little to one side. */
function glidePath(from: Point, to: Point, duration: number, stepMs: number): TimedPoint[] {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const steps = Math.ceil(duration / stepMs);
  return Array.from({ length: steps }, (_, index) => {
    const t = Math.min(duration, (index + 1) * stepMs);
    if (t === duration) return { ...to, t };
    const e = eased(t / duration);
    const [first, second, third] = [3 * e * (1 - e) ** 2, 3 * e * e * (1 - e), e ** 3];
    const along = 0.3 * first + 0.7 * second + third;
    const aside = 0.03 * first + 0.018 * second;
    return { x: from.x + dx * along - dy * aside, y: from.y + dy * along + dx * aside, t };
  });
}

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
function reachingTime(distance: number, targetSize: number): number {
  return 570.9 * Math.min(1, (distance / 120) ** 0.7) + 195.3 * difficulty(distance, Math.max(4, targetSize));
}

/** Two recorded moves of about this distance and target size, blended, and stretched from start to target. */
function humanPath({ from, to, targetSize, stepMs, pace, random }: HumanMove): TimedPoint[] {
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

/** A fresh one, so that no two moves between the same points are alike. */
export function motionSeed(from: Point | undefined, to: Point): number {
  return (fixedSeed(from ?? { x: 0, y: 0 }, to) + Math.floor(Math.random() * 2147483647)) >>> 0;
}

function fixedSeed(from: Point, to: Point): number {
  return Math.round(from.x * 31 + from.y * 17 + to.x * 7 + to.y);
}

/** How long a button stays down in a click. */
export function pressMs(style: MotionStyle, seed = 1): number {
  if (style !== 'human') return style === 'glide' ? 25 : 0;
  const random = seededRandom(seed);
  const normal = Math.sqrt(-2 * Math.log(Math.max(1e-9, random()))) * Math.cos(2 * Math.PI * random());
  return Math.round(clamp(143.5 * Math.exp(0.204 * normal), 70, 212));
}

/** The rest between the end of a move and the press. */
export function arrivalPause(style: MotionStyle, seed = 1): number {
  return style === 'human' ? Math.round(40 + 70 * seededRandom(seed + 7)()) : 0;
}

/** At most `most` points of a path, its last one among them. */
export function samplePath(path: readonly TimedPoint[], most: number): TimedPoint[] {
  const count = Math.max(1, Math.floor(finite(most, 1)));
  if (path.length <= count) return [...path];
  const taken = Array.from({ length: count - 1 }, (_, index) =>
    Math.min(path.length - 1, Math.round(((index + 1) * path.length) / count) - 1),
  );
  return [...taken, path.length - 1].flatMap((index) => path[index] ?? []);
}

export function motionKind(given: unknown): MotionStyle {
  const style = given === undefined ? 'human' : motionStyles.find((known) => known === given);
  return style ?? throwBadRequest("motion must be 'instant', 'glide' or 'human'.");
}

const defaultPaces = { 'agent-browser': 1, 'side-browser': 1, computer: 0.5, tour: 1 };

/** The person's `pointer.pace` on a surface. */
export function pointerPace(surface: keyof typeof defaultPaces, pace?: number): number {
  return pace && pace > 0 && pace < Infinity ? clamp(pace, 0.25, 4) : defaultPaces[surface];
}

function isFinitePoint({ x, y }: Point): boolean {
  return Number.isFinite(x) && Number.isFinite(y);
}

function finite(value: number | undefined, otherwise: number): number {
  return value !== undefined && Number.isFinite(value) ? value : otherwise;
}
