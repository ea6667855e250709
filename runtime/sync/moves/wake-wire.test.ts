import { expect, test } from 'vitest';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { wakeToWire } from './wake-wire.ts';

test('a wake from when the clock was ahead waits no longer on the next PC than it was to', () => {
  const now = 20 * hourMs;
  const wake = { id: 'w', agentId: 'a', reason: 'message', attempts: 0 } as const;
  const ahead = { ...wake, createdAt: now + 3 * hourMs, dueAt: now + 3 * hourMs + secondMs };
  const planned = { ...wake, createdAt: now - hourMs, dueAt: now + 2 * hourMs };
  expect([ahead, planned].map((each) => wakeToWire(each, 'own', now).dueIn)).toEqual([secondMs, 2 * hourMs]);
});
