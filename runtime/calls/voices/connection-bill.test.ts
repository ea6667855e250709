import { expect, test, vi } from 'vitest';
import { systemClock } from '../../../common/time/clock.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import type { SpendLedger } from '../../models/spend/spend-ledger.ts';
import { ConnectionBill } from './voice-engine-for.ts';

test('each second of a paid connection is booked once, though the ledger fails and the PC sleeps', () => {
  useFakeTimers();
  const record = vi.fn();
  const spend = { record } as unknown as SpendLedger;
  const booked: number[] = [];
  const bill = new ConnectionBill(
    { clock: systemClock, log: memoryLog(), spend },
    { agentId: '1', perMinuteUsd: 0.6, booked: (costUsd) => booked.push(costUsd) },
  );
  const amounts = () => record.mock.calls.map(([{ amount }]) => amount);

  vi.advanceTimersByTime(30_000);
  record.mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  vi.advanceTimersByTime(60_000);
  expect([booked, amounts()]).toEqual([
    [0.3, 0.6],
    [0.3, 0.6 / 2, 0.6],
  ]);

  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  vi.advanceTimersByTime(30_000);
  vi.advanceTimersByTime(10_000);
  bill.end();
  bill.end();
  vi.advanceTimersByTime(60_000);
  expect(booked).toEqual([0.3, 0.6, 0.6, expect.closeTo(0.1)]);
  expect(new Set(record.mock.calls.map(([{ ref }]) => ref)).size).toBe(1);
});
