import { clamp } from '../clamp.ts';
import { throwBadRequest } from '../errors.ts';
import { eased } from './hand-moves.ts';
import { humanPath } from './human-path.ts';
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
