import { expect, test } from 'vitest';
import { clickPlan, dragPlan, scrollPlan } from './input-plans.ts';

const cursor = { x: 100, y: 100 };
const to = { x: 900, y: 400 };
const styles = ['instant', 'glide', 'human'] as const;

/** Each third number of a path as the helper gets it. */
function times(flat: number[] = []): number[] {
  return flat.filter((_, index) => index % 3 === 2);
}

test('a drag rests, goes to its end without turning back, and takes as long as it was asked to', () => {
  for (let round = 0; round < 200; round++) {
    const style = styles[round % 3]!;
    const { args, path, ms } = dragPlan(cursor, to, { style, cursor: { x: 0, y: 0 }, button: 'left', durationMs: 700 });
    const held = times(args.drag);
    expect(held.at(-1)).toBe(700);
    expect(held).toEqual(held.toSorted((a, b) => a - b));
    expect(args.drag?.slice(-3, -1)).toEqual([to.x, to.y]);
    expect(ms).toBe(times(args.steps).at(-1)! + args.dwellMs! + args.downMs! + 700 + args.settleMs!);
    expect(path.at(-1)).toMatchObject(to);
    const along = path.filter(({ t }) => t > ms - 700).map(({ x, y }) => x * 800 + y * 300);
    expect(along.every((far, index) => far >= (along[index - 1] ?? 0) - 1e-6)).toBe(true);
  }
});

test('a wheel turns by all notches, in time, and sideways at once', () => {
  for (let notches = 1; notches <= 50; notches++) {
    const { args, ms } = scrollPlan(to, { style: 'human', cursor, dx: 0, dy: -notches, pace: 1 });
    expect(times(args.wheel)).toEqual(Array(notches).fill(-1));
    const turns = args.wheel!.filter((_, index) => index % 3 === 0);
    expect(turns).toEqual(turns.toSorted((a, b) => a - b));
    expect(turns[0]).toBeLessThanOrEqual(150);
    expect(ms).toBe(times(args.steps).at(-1)! + 20 + turns.at(-1)!);
  }
  expect(scrollPlan(to, { style: 'human', cursor, dx: 1, dy: 1 }).args).not.toHaveProperty('wheel');
});

test('without a known cursor a click begins at its target', () => {
  const { args } = clickPlan(to, { style: 'human', button: 'left', count: 2 });
  expect(args).toMatchObject({ steps: [900, 400, 0], end: 'click', count: 2 });
  expect(args).not.toHaveProperty('from');
  expect(args.gapMs).toSatisfy((ms: number) => ms >= 70 && ms <= 109);
});
