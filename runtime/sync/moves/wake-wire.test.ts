import { expect, test } from 'vitest';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { wakeFromWire, wakeToWire } from './wake-wire.ts';

test('a wake from when the clock was ahead waits no longer on the next PC than it was to', () => {
  const now = 20 * hourMs;
  const wake = { id: 'w', agentId: 'a', reason: 'message', attempts: 0 } as const;
  const ahead = { ...wake, createdAt: now + 3 * hourMs, dueAt: now + 3 * hourMs + secondMs };
  const planned = { ...wake, createdAt: now - hourMs, dueAt: now + 2 * hourMs };
  expect([ahead, planned].map((each) => wakeToWire(each, 'own', now).dueIn)).toEqual([secondMs, 2 * hourMs]);
});

test('a line that woke the agent on one PC counts as unread on the next, which numbers its lines anew', () => {
  const wire = { agentId: 'a', reason: 'message', wokenBy: [{ id: 'per_ann00000', seq: 3 }, { id: 'script' }] };
  const [ann, script] = wakeFromWire(wire, 0)?.wokenBy ?? [];
  expect([ann?.id, (ann?.seq ?? 0) > 1e9, script]).toEqual(['per_ann00000', true, { id: 'script' }]);
});
