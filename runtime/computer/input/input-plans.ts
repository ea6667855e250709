import { type HandsButton, maxPathPoints, type PathArgs } from '../../../common/desktop/hands.ts';
import { planDrag } from '../../../common/pointer/plan-drag.ts';
import {
  arrivalPause,
  motionSeed,
  planMotion,
  pointerPace,
  pressMs,
  samplePath,
} from '../../../common/pointer/plan-motion.ts';
import { planWheel } from '../../../common/pointer/plan-wheel.ts';
import type { MotionStyle, Point, TimedPoint } from '../../../common/pointer/timed-point.ts';

/** One gesture: what the helper plays, how the pointer goes, and how long it takes. */
export interface InputPlan {
  args: PathArgs;
  path: TimedPoint[];
  ms: number;
}

export interface Motion {
  style: MotionStyle;
  /** The person's setting. */
  pace?: number;
  /** Where the pointer is, when that is known. */
  cursor?: Point;
}

const wheelDwellMs = 20;
const restInDragMs = 60;

export function movePlan(to: Point, motion: Motion): InputPlan {
  const { steps, path, ms } = approach(to, motion);
  return { args: { ...steps, end: 'none' }, path, ms };
}

export function clickPlan(
  to: Point,
  { button, count, targetSize, ...motion }: Motion & { button: HandsButton; count: number; targetSize?: number },
): InputPlan {
  const { style, cursor } = motion;
  const { steps, path, ms } = approach(to, motion, targetSize);
  const seed = motionSeed(cursor, to);
  const press = {
    pressMs: pressMs(style, seed),
    dwellMs: Math.max(20, arrivalPause(style, seed)),
    gapMs: style === 'human' ? 70 + (seed % 40) : 60,
  };
  const args: PathArgs = { ...steps, end: 'click', button, count, ...press };
  return { args, path, ms: ms + press.dwellMs + count * press.pressMs + (count - 1) * press.gapMs };
}

export function scrollPlan(at: Point, { dx, dy, ...motion }: Motion & { dx: number; dy: number }): InputPlan {
  const { steps, path, ms } = approach(at, motion);
  const args: PathArgs = { ...steps, end: 'wheel', dx, dy, dwellMs: wheelDwellMs };
  if (motion.style !== 'human' || dx !== 0) return { args, path, ms: ms + wheelDwellMs };
  const seed = motionSeed(motion.cursor, at);
  const times = planWheel(Math.abs(dy), { seed, pace: pointerPace('computer', motion.pace) });
  const wheel = times.flatMap((t) => [t, 0, Math.sign(dy)]);
  return { args: { ...args, wheel }, path, ms: ms + wheelDwellMs + (times.at(-1) ?? 0) };
}

/** Even an instant drag moves: programs take no other for one. */
export function dragPlan(
  from: Point,
  to: Point,
  { button, durationMs, ...motion }: Motion & { button: HandsButton; durationMs?: number },
): InputPlan {
  const { style, cursor } = motion;
  const { steps, path, ms } = approach(from, motion);
  const dwellMs = Math.max(40, arrivalPause(style, motionSeed(cursor, from)));
  // A hand's rests are part of its drag.
  const rest = style === 'human' ? 0 : restInDragMs;
  const held = retimed(heldPath(from, to, motion), durationMs);
  const heldFrom = ms + dwellMs + rest;
  return {
    args: { ...steps, end: 'drag', button, drag: flat(held), dwellMs, downMs: rest, settleMs: rest },
    path: [...path, ...held.map((point) => ({ ...point, t: point.t + heldFrom }))],
    ms: heldFrom + lastTime(held) + rest,
  };
}

function heldPath(from: Point, to: Point, { style, pace }: Motion): TimedPoint[] {
  const seed = motionSeed(from, to);
  if (style === 'human') return planDrag(from, to, { seed, pace: pointerPace('computer', pace) });
  return planMotion(from, to, { style: 'glide', seed, pace: style === 'instant' ? 0.25 : 1 });
}

function approach(to: Point, { style, pace, cursor }: Motion, targetSize?: number) {
  const path = planMotion(cursor ?? to, to, {
    style,
    targetSize,
    seed: motionSeed(cursor, to),
    pace: style === 'human' ? pointerPace('computer', pace) : 1,
  });
  const from: PathArgs['from'] = cursor && [Math.round(cursor.x), Math.round(cursor.y)];
  return { path, ms: lastTime(path), steps: { steps: flat(path), ...(from && { from }) } };
}

function flat(path: TimedPoint[]): number[] {
  return samplePath(path, maxPathPoints).flatMap(({ x, y, t }) => [Math.round(x), Math.round(y), Math.round(t)]);
}

function lastTime(path: TimedPoint[]): number {
  return Math.round(path.at(-1)?.t ?? 0);
}

function retimed(path: TimedPoint[], ms?: number): TimedPoint[] {
  const last = lastTime(path);
  if (ms === undefined || last === 0) return path;
  return path.map((point) => ({ ...point, t: Math.round((point.t * ms) / last) }));
}
