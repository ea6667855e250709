import { expect, test } from 'vitest';
import { MiniAppLimits } from './protocol.ts';

test('a frame gets five messages a second and thirty actions a minute', () => {
  const limits = new MiniAppLimits();
  const passed = (times: number[], isAction: boolean) => times.filter((now) => limits.allow(isAction, now)).length;
  expect(passed([0, 1, 2, 3, 4, 5, 999], false)).toBe(5);
  const everySecond = Array.from({ length: 40 }, (_, second) => 1000 * (second + 1));
  expect(passed(everySecond, true)).toBe(30);
  expect([limits.allow(false, 41_000), limits.allow(true, 60_999), limits.allow(true, 61_000)]).toEqual([
    true,
    false,
    true,
  ]);
});
