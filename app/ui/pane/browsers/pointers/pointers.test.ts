import { afterEach, expect, test, vi } from 'vitest';
import { agentPointerColour } from '../../../../../common/pointer/pointer-colour.ts';
import type { PointerPoint } from '../../../../../common/records/pointer.ts';
import { pathTilt } from './pointer-path.ts';
import { PointerThrottle } from './pointer-throttle.ts';
import { isMoving, pointerAt, takePoints, visiblePointers } from './shown-pointers.ts';

const surface = 'agent:1/t1';
const vera = { kind: 'agent', id: 'vera', name: 'Vera' } as const;
const anna = { kind: 'person', id: 'human', name: 'Anna' } as const;
const point = (given: Partial<PointerPoint>): PointerPoint => ({ surface, actor: vera, x: 0, y: 0, at: 0, ...given });

afterEach(() => void vi.useRealTimers());

test("an agent's pointer starts where it points, then glides on from where it is drawn", () => {
  const first = takePoints([], [point({ x: 10 })], { page: 0, wall: 0 });
  expect(pointerAt(first[0]!, 0)).toEqual({ x: 10, y: 0, r: 0 });
  const second = takePoints(first, [point({ x: 410, at: 1 })], { page: 100, wall: 1 });
  const halfway = pointerAt(second[0]!, 180);
  expect(halfway.x).toBeGreaterThan(20);
  expect(halfway.x).toBeLessThan(400);
  expect(halfway.r).toBeGreaterThan(0);
  expect(takePoints(second, [point({ x: 410, at: 1 })], { page: 180, wall: 81 })[0]).toBe(second[0]);
  const turned = takePoints(second, [point({ x: 0, at: 2 })], { page: 180, wall: 81 });
  expect(Math.abs(pointerAt(turned[0]!, 181).x - halfway.x)).toBeLessThan(20);
  expect(isMoving(turned[0]!, 2000)).toBe(false);
  expect(pointerAt(turned[0]!, 2000).x).toBe(0);
});

test('a marker leans into its way by at most 18 degrees, and stands upright at the end', () => {
  const path = [0, 100, 200, 201].map((x, index) => ({ x, y: 0, t: index * 10 }));
  expect(pathTilt(path).map(({ r }) => r)).toEqual([7.2, 11.5, 7.4, 0]);
  expect(pathTilt([path[0]!, { x: 5, y: 0, t: 0 }])[0]?.r).toBe(0);
});

test('old pointers, those of other pages and the own one are not drawn', () => {
  const points = [
    point({ x: 1, at: 1 }),
    point({ x: 2, at: 0 }),
    point({ x: 3, at: 1, surface: 'agent:1/t2' }),
    point({ x: 4, at: 1, actor: anna }),
    point({ x: 5, at: 1, actor: { ...anna, id: 'max' } }),
  ].map((one) => ({ point: one }));
  const shown = (own: Parameters<typeof visiblePointers>[3]) =>
    visiblePointers(points, surface, 15_000, own).map(({ point: { x } }) => x);
  expect(shown({ id: 'human' })).toEqual([1, 5]);
  const sent = [4.2, 40].map((x) => ({ x, y: 0 }));
  expect(shown({ sent })).toEqual([1, 5]);
  expect(shown({ sent: [] })).toEqual([1, 4, 5]);
});

test('of many moves the first goes out at once and the newest after a pause', () => {
  vi.useFakeTimers();
  const sent: number[] = [];
  const throttle = new PointerThrottle(({ x }) => sent.push(x));
  for (const x of [1, 2, 3]) throttle.move({ x, y: 0 });
  expect(sent).toEqual([1]);
  vi.advanceTimersByTime(125);
  expect(sent).toEqual([1, 3]);
  throttle.move({ x: 4, y: 0 });
  throttle.stop();
  vi.advanceTimersByTime(500);
  expect(sent).toEqual([1, 3]);
});

test('an agent has one colour everywhere', () => {
  expect(['', 'a', '😀'].map(agentPointerColour)).toEqual(['#2f6fed', '#d9480f', '#0b7285']);
});
