import { expect, test } from 'vitest';
import type { PageTalk } from '../../app/ui/voice/talk/free/talk.test-support.ts';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { openPage } from './browser.ts';
import { keepTrack, say, silence, speakingProfile, voice } from './microphone.ts';
import { runBeside } from './run-beside.ts';

declare const talk: PageTalk;
declare const unplug: () => void;
declare const stillOpen: () => string[];

test('a spoken line is answered aloud, and speaking over the answer silences it', async () => {
  const { runtime, chatId, model, lines } = await talkToModel('chat', {
    env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine },
  });
  for (const speechModel of [canary, voiceModel, ...turnModels]) plantModel(runtime.data, speechModel);
  await runtime.call('settings.update', {
    voice: { localStt: canary, localTts: voiceModel, ttsVoice: '3' },
    routing: { stt: 'local' },
  });
  const answer = 'The delivery comes on Thursday morning, with twelve boxes of paper. '.repeat(20).trim();
  model.respond = () => answer;

  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.evaluate(keepTrack);
  await runBeside(page, 'voice/talk/free/talk.test-support.ts');
  await page.evaluate(() => talk.connect());
  const levels = () => page.evaluate(() => talk.levels());
  const status = () => page.evaluate(() => talk.conversations().map((one) => one.status));
  const bodies = async (by: string) => (await lines()).flatMap((line) => (line.authorKind === by ? line.body : []));

  say(silence(2), voice(1.5), silence(60));
  expect(await page.evaluate((id) => talk.start(id), chatId)).toBe(true);
  await expect.poll(async () => (await levels()).played).toBeCloseTo(0.3, 1);
  expect([await bodies('human'), await bodies('agent')]).toEqual([[expect.stringMatching(/^Heard/)], [answer]]);

  // The next microphone takes the place of one that is unplugged, and hears what is said from now on.
  say(silence(0.5), voice(4), silence(60));
  await page.evaluate(() => unplug());
  await expect.poll(levels).toEqual({ heard: true, played: 0 });
  await expect.poll(() => bodies('human')).toHaveLength(2);
  const spoken = (await lines()).filter(({ authorKind }) => authorKind === 'human');
  expect(spoken.map(({ meta }) => meta.speech?.cut)).toEqual([undefined, true]);

  await expect.poll(status).toEqual(['speaking']);
  await page.evaluate((id) => talk.dictate(id), chatId);
  expect(await status()).toEqual([]);
  await page.evaluate(() => talk.cancel());
  await expect.poll(() => runtime.call('calls.live')).toEqual({ calls: [] });
  // The speaker's stays.
  expect(await page.evaluate(() => stillOpen())).toEqual(['a graph running']);
});
