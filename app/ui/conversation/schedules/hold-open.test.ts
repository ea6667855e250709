import { expect, test, vi } from 'vitest';
import { hourMs } from '../../../../common/time/durations.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { holdOpen } from './hold-open.ts';

test('a planned message that somebody left open goes out all the same', () => {
  vi.useFakeTimers();
  const call = vi.spyOn(rpc, 'call').mockResolvedValue({} as never);
  const letGo = holdOpen('1.1.1');
  vi.advanceTimersByTime(hourMs);
  expect(call.mock.calls.length).toBeGreaterThan(20);
  call.mockClear();
  vi.advanceTimersByTime(24 * hourMs);
  expect(call).not.toHaveBeenCalled();
  letGo();
  expect(call).toHaveBeenCalledWith('schedules.update', { id: '1.1.1', open: false });
  vi.useRealTimers();
  vi.restoreAllMocks();
});
