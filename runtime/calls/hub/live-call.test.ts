import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { PlayedCall } from './random-calls/play-call.test-support.ts';

test('what changes in a call is shown at once, also after the clock was set back', () => {
  const { call, clock, timers } = new PlayedCall({ voice: 'realtime', floor: false });
  call.change({}, true);
  timers.pending.clear();
  clock.advance(-hourMs);
  call.change({});
  expect([...timers.pending].map(({ leftMs }) => leftMs)).toEqual([250]);
});
