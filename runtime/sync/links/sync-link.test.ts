import { expect, test, vi } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { SyncLink } from './sync-link.ts';

test('a device has as long for large files as it goes on fetching them', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const never = () => new Promise(() => {});
  const services = { devices: { isOnline: () => true, call: never }, sync: { records: { epoch: 0 } } };
  const link = new SyncLink({ id: 'laptop', device: 2, user: 1 }, services as unknown as Services, () => {});
  const failed = vi.fn();
  void link.callWithFiles('sync.units', {}).catch(failed);
  for (let minutes = 0; minutes < 60; minutes++) {
    link.piecesGiven++;
    await vi.advanceTimersByTimeAsync(minuteMs);
  }
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5 * minuteMs);
  vi.useRealTimers();
  expect(failed).toHaveBeenCalledWith(expect.objectContaining({ code: 'timeout' }));
});
