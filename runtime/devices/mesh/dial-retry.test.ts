import { expect, onTestFinished, test, vi } from 'vitest';
import { DialRetry } from './dial-retry.ts';

test('a PC whose link comes up and closes at once is dialled ever more rarely', () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const dials: number[] = [];
  const retry = new DialRetry((deviceId) => {
    dials.push(Date.now());
    retry.pause(deviceId);
    retry.schedule(deviceId);
  });
  retry.schedule('dev_a');
  vi.advanceTimersByTime(20_000);
  expect(dials).toEqual([1000, 3000, 7000, 15_000]);
});
