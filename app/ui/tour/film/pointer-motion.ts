import type { Point } from './tour-layout.ts';

export interface TimedPoint extends Point {
  t: number;
}

const stepMs = 12;

/** The same number in 0..1 for the same seed, so that the film is the same at every load. */
function seeded(seed: number): number {
  return (Math.imul(seed, 2654435761) >>> 0) / 2 ** 32;
}

/** A slightly bowed path, eased in and out, that ends exactly at the target. */
export function planMotion(from: Point, to: Point, ms: number, seed: number): TimedPoint[] {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const side = seeded(seed) < 0.5 ? 1 : -1;
  const count = Math.max(1, Math.ceil(ms / stepMs));
  return Array.from({ length: count }, (_, index) => {
    const share = (index + 1) / count;
    const s = share ** 3 * (share * (6 * share - 15) + 10);
    const [first, second] = [3 * s * (1 - s) ** 2, 3 * s ** 2 * (1 - s)];
    const along = 0.3 * first + 0.7 * second + s ** 3;
    const across = side * (0.03 * first + 0.018 * second);
    return { t: Math.round(ms * share), x: from.x + dx * along - dy * across, y: from.y + dy * along + dx * across };
  });
}

export function settleMs(seed: number): number {
  return Math.round(40 + 70 * seeded(seed));
}

export function pressMs(seed: number): number {
  return Math.round(70 + 142 * seeded(seed));
}
