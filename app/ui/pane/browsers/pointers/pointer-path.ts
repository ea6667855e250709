import { clamp } from '../../../../../common/clamp.ts';
import type { TimedPoint } from '../../../../../common/pointer/timed-point.ts';

/** `r` is the marker's tilt in degrees: it leans into the way it goes. */
export interface TiltedPoint extends TimedPoint {
  r: number;
}

const steepest = 18;

export function pathTilt(path: readonly TimedPoint[]): TiltedPoint[] {
  let tilt = 0;
  return path.map((point, index) => {
    const next = path[index + 1];
    if (!next) return { ...point, r: 0 };
    const ms = next.t - point.t;
    const lean = ms > 0 ? (12 * (next.x - point.x)) / ms : 0;
    tilt = 0.6 * tilt + 0.4 * (Number.isFinite(lean) ? clamp(lean, -steepest, steepest) : 0);
    return { ...point, r: Math.round(tilt * 10) / 10 };
  });
}

export function pathDuration(path: readonly TimedPoint[]): number {
  return Math.max(0, path.at(-1)?.t ?? 0);
}

/** Where on the path somebody is at the time `t`. */
export function pointOnPath(path: readonly TiltedPoint[], t: number): TiltedPoint | undefined {
  const at = path.findIndex((point) => point.t >= t);
  const [before, after] = [path[at - 1], path[at]];
  if (!before || !after) return after ?? path.at(-1);
  const part = (t - before.t) / (after.t - before.t);
  const blend = (from: number, to: number) => from + (to - from) * part;
  return { x: blend(before.x, after.x), y: blend(before.y, after.y), r: blend(before.r, after.r), t };
}
