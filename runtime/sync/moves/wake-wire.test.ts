import { expect, test } from 'vitest';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { callWakeKey, chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import { wakeFromWire, wakeToWire } from './wake-wire.ts';

test('a wake from when the clock was ahead waits no longer on the next PC than it was to', () => {
  const now = 20 * hourMs;
  const wake = { id: 'w', agentId: 'a', reason: 'message', attempts: 0 } as const;
  const ahead = { ...wake, createdAt: now + 3 * hourMs, dueAt: now + 3 * hourMs + secondMs };
  const planned = { ...wake, createdAt: now - hourMs, dueAt: now + 2 * hourMs };
  expect([ahead, planned].map((each) => wakeToWire(each, 'own', now).dueIn)).toEqual([secondMs, 2 * hourMs]);
});

test('what a call gave an agent to do is found by that call on the next PC too', () => {
  const wake = {
    id: 'w',
    agentId: 'a',
    reason: 'message',
    conversationId: 'ch',
    attempts: 0,
    createdAt: 0,
    dueAt: 0,
  } as const;
  const keyThere = (coalesceKey: string) =>
    wakeFromWire({ ...wakeToWire({ ...wake, coalesceKey }, 'own', 0) }, 0)?.coalesceKey;
  const keys = [callWakeKey('call_1'), callWakeKey('call_1', ['msg_1kjpwdg5a', 'msg_1kjpwdg5b'])];
  expect([...keys, 'other'].map(keyThere)).toEqual([...keys, chatCoalesceKey('ch')]);
});

test('a line that woke the agent on one PC counts as unread on the next, which numbers its lines anew', () => {
  const wire = { agentId: 'a', reason: 'message', wokenBy: [{ id: 'per_ann00000', seq: 3 }, { id: 'script' }] };
  const [ann, script] = wakeFromWire(wire, 0)?.wokenBy ?? [];
  expect([ann?.id, (ann?.seq ?? 0) > 1e9, script]).toEqual(['per_ann00000', true, { id: 'script' }]);
});
