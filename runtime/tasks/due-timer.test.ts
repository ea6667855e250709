import { expect, test } from 'vitest';
import { ManualClock } from '../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { DueTimer } from './due-timer.ts';

test('one timer follows the last time given, and fires after a minute for a time further off', async () => {
  const clock = new ManualClock(0);
  const timers = new ManualTimers(clock);
  const fired: number[] = [];
  const timer = new DueTimer(
    timers,
    () => clock.now(),
    () => fired.push(clock.now()),
  );
  for (const times of [[50, 20, 20], [20], [250, undefined]]) {
    for (const at of times) timer.arm(at);
    await timers.pass(100);
  }
  timer.arm(2 ** 40);
  await timers.pass(120_000);
  expect(fired).toEqual([20, 100, 60_300]);
});
