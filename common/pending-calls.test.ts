import { expect, test, vi } from 'vitest';
import { useFakeTimers } from '../tests/support/fake-timers.ts';
import { PendingCalls } from './pending-calls.ts';
import { unrefTimers } from './time/timers.ts';

test('each call ends once, in its own way, and leaves nothing behind', async () => {
  useFakeTimers();
  const [settled, expired, send] = [vi.fn(), vi.fn(), vi.fn()];
  const calls = new PendingCalls<string>({ timers: unrefTimers, deadline: 9000, settled, expired });
  const abort = new AbortController();
  const stopped = (_id: unknown, _meta: string, started: boolean) => new Error(started ? 'sent' : 'unsent');
  const outcomes = Promise.allSettled([
    calls.call(send, { meta: 'answered' }),
    calls.call(send, { meta: 'slow', deadline: 2000 }),
    calls.call(send, { meta: 'closed' }),
    calls.call(send, { meta: 'aborted', signal: abort.signal, stopped }),
    calls.call(send, { meta: 'aborted before', signal: AbortSignal.abort(), stopped }),
    calls.call(send, { meta: 'twin', id: 1 }),
    calls.call(() => JSON.parse('{'), { meta: 'unsendable' }),
  ]);

  vi.advanceTimersByTime(2000);
  calls.close(new Error('gone'), (meta) => meta === 'closed');
  abort.abort();
  expect([calls.answer(1, 'yes'), calls.answer(2, 'too late')]).toEqual([true, false]);

  expect((await outcomes).map((outcome) => ('value' in outcome ? outcome.value : outcome.reason.message))).toEqual([
    'yes',
    'No answer within 2 s.',
    'gone',
    'sent',
    'unsent',
    'A request 1 already waits.',
    expect.stringContaining('JSON'),
  ]);
  expect(send.mock.calls.flat()).toEqual([1, 2, 3, 4]);
  expect(expired.mock.calls).toEqual([[2, 'slow', 2000]]);
  expect([settled.mock.calls.length, calls.size, vi.getTimerCount()]).toEqual([5, 0, 0]);
});
