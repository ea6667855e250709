import { expect, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { RateLimiter } from './rate-limiter.ts';

test.each([minuteMs, -60 * minuteMs])('whoever reached the limit may go on once the clock has moved by %i ms', (ms) => {
  const clock = new ManualClock();
  const limiter = new RateLimiter(1, minuteMs, clock);
  expect([limiter.take('a'), limiter.take('a')]).toEqual([true, false]);
  clock.advance(ms);
  expect([limiter.take('a'), limiter.take('a')]).toEqual([true, false]);
});
