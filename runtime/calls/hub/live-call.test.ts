import { expect, test } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { mainVoice } from './live-call.ts';
import { PlayedCall } from './random-calls/play-call.test-support.ts';

test('what changes in a call is shown at once, also after the clock was set back', () => {
  const { call, clock, timers } = new PlayedCall({ voice: 'realtime', floor: false });
  call.change({}, true);
  timers.pending.clear();
  clock.advance(-hourMs);
  call.change({});
  expect([...timers.pending].map(({ leftMs }) => leftMs)).toEqual([250]);
});

test('what a voice was told and did not say is told again, also after the clock was set back', async () => {
  const { call, clock, timers } = new PlayedCall({ voice: 'realtime', floor: false });
  const told: string[] = [];
  Object.assign(call.voices.get(mainVoice)!, { tell: (text: string) => told.push(text) });
  call.speakingOrder.say('ann', 'The van is here.');
  clock.advance(-hourMs);
  await timers.pass(10_000);
  expect(told).toEqual(Array(3).fill('The van is here.'));
});
