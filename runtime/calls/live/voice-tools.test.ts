import { expect, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { ownersWords, wordsFor } from '../../visibility/whose-words.ts';
import { spokenCall } from '../talker/talker.test-support.ts';
import { runVoiceTool } from './voice-tools.ts';

test('a voice learns what becomes of its wishes while the work is stopped', async () => {
  const { services, callId, chat, mara, ann, say, atWork, timers } = await spokenCall();
  const call = services.calls.live.hub.need(callId);
  const use = (name: string, args: object, whose = ownersWords) =>
    runVoiceTool(services, call, { name, args, by: { whose, speaker: whose } });
  say(chat([mara]), 'Write the offer');
  await atWork(mara);
  expect(use('resume', {})).toBe('Nothing was stopped.');
  expect(use('pass_on', { mode: 'stop' })).toMatch(/^Stopped\./);
  expect(use('pass_on', { mode: 'next', note: 'In euros' })).toMatch(/^Kept: the work is stopped/);
  expect(use('resume', {}, wordsFor([ann]))).toMatch(/^The work stays stopped/);
  await timers.pass(10 * minuteMs);
  expect(use('resume', {})).toMatch(/^That stop has run out/);
});
