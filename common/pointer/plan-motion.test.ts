import { expect, test } from 'vitest';
import { arrivalPause, motionKind, planMotion, pointerPace, pressMs, samplePath } from './plan-motion.ts';
import type { Point, TimedPoint } from './timed-point.ts';

const start = { x: 100, y: 50 };

function away(distance: number, angle = 0.4): Point {
  return { x: start.x + distance * Math.cos(angle), y: start.y + distance * Math.sin(angle) };
}

/** Along the way to the target, and beside it, in pixels. */
function deviations(path: TimedPoint[], to: Point) {
  const [dx, dy] = [to.x - start.x, to.y - start.y];
  const distance = Math.hypot(dx, dy);
  return path.map(({ x, y }) => ({
    along: ((x - start.x) * dx + (y - start.y) * dy) / distance,
    aside: ((y - start.y) * dx - (x - start.x) * dy) / distance,
  }));
}

test('a hand reaches its target in time, near the line, and never twice alike', () => {
  for (let seed = 1; seed <= 400; seed++) {
    const distance = 2 + ((seed * 37) % 1500);
    const to = away(distance, seed);
    const path = planMotion(start, to, { seed, pace: (seed % 9) / 2 });
    expect(path.at(-1)).toMatchObject(to);
    expect(path.every(({ t }, index) => t > (path[index - 1]?.t ?? 0))).toBe(true);
    expect(path.at(-1)?.t).toSatisfy((t: number) => t >= 60 && t <= 8000);
    for (const { along, aside } of deviations(path, to)) {
      expect(Math.abs(aside)).toBeLessThanOrEqual(Math.min(0.3 * distance, 96) + 1e-6);
      expect(Math.max(-along, along - distance)).toBeLessThanOrEqual(Math.min(0.2 * distance, 64) + 1e-6);
    }
  }
  expect(planMotion(start, away(300), { seed: 5 })).toEqual(planMotion(start, away(300), { seed: 5 }));
  expect(planMotion(start, away(300), { seed: 5 })).not.toEqual(planMotion(start, away(300), { seed: 6 }));
});

test('a glide is short, and a jump is one point', () => {
  expect(planMotion(start, away(1000), { style: 'glide' }).at(-1)?.t).toBe(300);
  expect(planMotion(start, away(100), { style: 'glide' }).at(-1)?.t).toBe(178);
  const target = { x: 400, y: 300 };
  for (const [from, options] of [
    [start, { style: 'instant' }],
    [{ x: Number.NaN, y: 0 }, {}],
    [{ x: 400.5, y: 300 }, {}],
  ] as const) {
    expect(planMotion(from, target, options)).toEqual([{ ...target, t: 0 }]);
  }
  expect(() => planMotion(start, { x: Infinity, y: 0 })).toThrow('planMotion: the target must be a finite point.');
});

test('presses and rests last as long as a hand lets them', () => {
  const seeds = Array.from({ length: 500 }, (_, seed) => seed);
  const presses = seeds.map((seed) => pressMs('human', seed));
  expect(Math.min(...presses)).toBeGreaterThanOrEqual(70);
  expect(Math.max(...presses)).toBeLessThanOrEqual(212);
  expect(new Set(presses).size).toBeGreaterThan(50);
  const pauses = seeds.map((seed) => arrivalPause('human', seed));
  expect([Math.min(...pauses) >= 40, Math.max(...pauses) <= 110]).toEqual([true, true]);
  expect([pressMs('glide'), pressMs('instant'), arrivalPause('glide')]).toEqual([25, 0, 0]);
});

test('a path is thinned to its last point, and what is asked for is checked', () => {
  const path = Array.from({ length: 100 }, (_, t) => ({ x: t, y: 0, t }));
  expect(samplePath(path, 40).map(({ t }) => t)).toEqual(expect.arrayContaining([2, 4, 7, 9, 99]));
  expect(samplePath(path, 40)).toHaveLength(40);
  expect(samplePath(path, 0)).toEqual([path.at(-1)]);
  expect([motionKind(undefined), motionKind('glide')]).toEqual(['human', 'glide']);
  expect(() => motionKind('Human')).toThrow("motion must be 'instant', 'glide' or 'human'.");
  expect([pointerPace('computer', 0), pointerPace('computer', 9), pointerPace('side-browser')]).toEqual([0.5, 4, 1]);
});
