import { clamp } from '../clamp.ts';
import type { TimedPoint } from './timed-point.ts';

const steepest = 18;

/** A pointer leans into its way, in degrees. */
export function leanPath<At extends TimedPoint>(path: readonly At[]): (At & { r: number })[] {
  let lean = 0;
  return path.map((point, index) => {
    const next = path[index + 1];
    if (!next) return { ...point, r: 0 };
    const speed = next.t > point.t ? (next.x - point.x) / (next.t - point.t) : 0;
    lean = 0.6 * lean + 0.4 * clamp(12 * speed, -steepest, steepest);
    return { ...point, r: Math.round(10 * lean) / 10 };
  });
}
