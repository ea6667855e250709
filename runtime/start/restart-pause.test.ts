import { beforeEach, expect, test, vi } from 'vitest';
import { useFakeTimers } from '../../tests/support/fake-timers.ts';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { RestartPause } from './restart-pause.ts';

beforeEach(() => useFakeTimers());

const cases: [string, (pause: RestartPause) => unknown, string[]][] = [
  ['ends by itself when no restart follows', (pause) => pause.pause(), ['stop', 'dropped', 'start']],
  ['ends once when cancelled', (pause) => pause.pause().then(() => pause.end('cancel')), ['stop', 'dropped', 'start']],
  ['starts nothing when cancelled before it began', (pause) => pause.end('cancel'), ['dropped']],
  ['leaves the work stopped at shutdown', (pause) => pause.pause().then(() => pause.close()), ['stop']],
];

test.each(cases)('a restart pause %s', async (_, act, expected) => {
  const calls: string[] = [];
  const pause = new RestartPause({
    stop: async () => void calls.push('stop'),
    start: () => calls.push('start'),
    dropped: () => calls.push('dropped'),
    log: memoryLog(),
  });
  await act(pause);
  vi.advanceTimersByTime(120_000);
  expect([calls, pause.active]).toEqual([expected, false]);
});
