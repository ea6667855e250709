import { expect, test, vi } from 'vitest';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { LazyService } from './lazy-service.ts';

function lazyService() {
  useFakeTimers();
  const [start, stop, busy] = [vi.fn(async () => ({})), vi.fn(), vi.fn(() => false)];
  return { service: new LazyService({ start, stop, busy, idleMs: 1000 }), start, stop, busy };
}

test('callers share one start, a failed one is tried again, and a stop waits for it', async () => {
  const { service, start, stop } = lazyService();
  start.mockRejectedValueOnce(new Error('no'));
  expect(await Promise.allSettled([service.get(), service.get()])).toMatchObject([{ reason: {} }, { reason: {} }]);

  const [first, second] = await Promise.all([service.get(), service.get(), service.stop()]);

  expect(first).toBe(second);
  expect([start.mock.calls.length, stop.mock.calls.length, service.current()]).toEqual([2, 1, undefined]);
});

test('it stops only after a full idle time without use, holds or work', async () => {
  const { service, stop, busy } = lazyService();
  await service.get();
  vi.advanceTimersByTime(999);
  await service.get();
  vi.advanceTimersByTime(999);

  const [releaseFirst, releaseSecond] = [service.hold(), service.hold()];
  releaseFirst();
  releaseFirst();
  vi.advanceTimersByTime(5000);
  releaseSecond();
  busy.mockReturnValueOnce(true);
  vi.advanceTimersByTime(1999);
  expect(stop).not.toHaveBeenCalled();

  vi.advanceTimersByTime(1);
  expect(stop).toHaveBeenCalledOnce();
});
