import { expect, test } from 'vitest';
import { backoffDelay, backoffTable } from './backoff.ts';

test.each([
  [1, undefined, 1000],
  [3.9, undefined, 4000],
  [1000, undefined, 30_000],
  [-1, undefined, 1000],
  [Number.NaN, undefined, 1000],
  [1, 45_000, 45_000],
  [1, 500, 1000],
  [1, Number.POSITIVE_INFINITY, 1000],
])('attempt %d with the hint %s waits %d ms', (attempt, hint, delay) => {
  expect(backoffDelay(attempt, backoffTable.link, hint)).toBe(delay);
});
