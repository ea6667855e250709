import { expect, test } from 'vitest';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { canary, fakeSpeechEngine, plantModel, voiceModel } from '../support/speech-models.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { openPage } from './browser.ts';
import { keepLevels, keepTrack, say, silence, speakingProfile, voice } from './microphone.ts';

declare const unplug: () => void;
declare const stillOpen: () => string[];
declare const levels: () => { heard: number; played: number };

test('a spoken line is answered aloud, and speaking over the answer silences it', async () => {
  const { runtime, chatId, model, lines } = await talkToModel('chat', {
    env: { TAMSEL_SPEECH_STAND_IN: fakeSpeechEngine },
  });
  for (const speechModel of [canary, voiceModel, ...turnModels]) plantModel(runtime.data, speechModel);
  await runtime.call('settings.update', {
    onboarding: { step: 'done' },
    voice: { localStt: canary, localTts: voiceModel, ttsVoice: '3' },
    routing: { stt: 'local' },
  });
  const answer = 'The delivery comes on Thursday morning, with twelve boxes of paper. '.repeat(20).trim();
  model.respond = () => answer;
  const linesOf = async (by: string) => (await lines()).filter(({ authorKind }) => authorKind === by);

  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile: await speakingProfile() });
  await page.evaluate(keepTrack + keepLevels);
  const sound = () => page.evaluate(() => levels());
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  say(silence(3), voice(1.5), silence(60));
  await button('Call').click();
  await button('Call Manager').click();
  await expect.poll(async () => (await sound()).played).toBeCloseTo(0.3, 1);
  expect((await linesOf('human')).map(({ body }) => body)).toEqual([expect.stringMatching(/^Heard/)]);
  expect((await linesOf('agent')).map(({ body }) => body)).toEqual([answer]);

  // The next microphone takes the place of one that is unplugged, and hears what is said from now on.
  say(silence(0.5), voice(4), silence(60));
  await page.evaluate(() => unplug());
  await expect.poll(async () => (await sound()).heard).toBeGreaterThan(0.1);
  await expect.poll(sound).toEqual({ heard: expect.toSatisfy((level) => level > 0.1), played: 0 });
  await expect
    .poll(async () => (await linesOf('human')).map(({ meta }) => meta.speech?.cut))
    .toEqual([undefined, true]);

  // The chat keeps what was heard.
  const [{ body: heard } = { body: '' }] = await linesOf('agent');
  expect(heard).toMatch(/^The delivery .*…$/);
  expect(answer.startsWith(heard.slice(0, -1))).toBe(true);

  await expect.poll(async () => (await sound()).played).toBeCloseTo(0.3, 1);
  await button('Dictate').click();
  await expect.poll(() => runtime.call('calls.live')).toEqual({ calls: [] });
  await button('Stop dictation').click();
  // The speaker's stays.
  await expect.poll(() => page.evaluate(() => stillOpen())).toEqual(['a graph running']);
});
