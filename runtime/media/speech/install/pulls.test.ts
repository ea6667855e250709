import { expect, onTestFinished, test } from 'vitest';
import { canary, voiceModel, withLocalSpeech } from '../../../../tests/support/speech-models.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { SpeechParts } from '../engine/speech-parts.ts';
import { removeSpeechModel } from './remove-speech-model.ts';
import { SpeechAutoInstall } from './speech-auto-install.ts';

const failing = (id: string) => async (model: { id: string }) => {
  if (model.id === id) throw new Error('ECONNRESET');
};

test('a recognizer comes with its companions, once, and is chosen for the person who joins an automatic pull', async () => {
  const services = await testServices();
  const { speech, downloads, pulls } = withLocalSpeech(services, { installer: failing('smart-turn-v3.2-cpu') });
  await Promise.all([speech.pull(canary, { auto: true, choose: () => false }), speech.pull(canary)]);
  expect(downloads).toEqual(['silero-vad', 'smart-turn-v3.2-cpu', canary]);
  const total = 643_854 + 8_679_182 + 153_692_328;
  expect(pulls.map(({ state, done }) => [state, done])).toEqual([
    ['downloading', 0],
    ['downloading', 643_854],
    ['unpacking', total],
    ['done', total],
  ]);
  expect(speech.sttModel()?.id).toBe(canary);
  await expect(speech.pull('silero-vad')).rejects.toThrow('Unknown local speech model: silero-vad.');
});

test('a failed pull tells the pages and chooses nothing', async () => {
  const services = await testServices();
  const { speech, pulls } = withLocalSpeech(services, { installer: failing(voiceModel) });
  await expect(speech.pull(voiceModel)).rejects.toThrow('Supertonic 3 could not be downloaded.');
  expect(pulls.at(-1)).toMatchObject({ state: 'failed', error: 'Supertonic 3 could not be downloaded.' });
  expect(services.settings.get().voice.localTts).toBeFalsy();
});

async function autoInstalling(parts: Partial<SpeechParts> = {}) {
  const services = await testServices();
  const local = withLocalSpeech(services, parts);
  return {
    ...local,
    services,
    record: () => services.kv.get('voice.local', 'autoStt'),
    async start() {
      const auto = new SpeechAutoInstall({ ...services, outside: { ...services.outside, env: {} } }, local.timers);
      onTestFinished(auto.start());
      await local.timers.pass(30_000);
      await auto.running;
      return auto;
    },
  };
}

test('the models are fetched by themselves, but not beside a chosen service, and never again once removed', async () => {
  const { services, start, record, downloads, speech } = await autoInstalling();
  services.settings.update({ routing: { stt: 'openai:whisper-1' } });
  const auto = await start();
  await expect.poll(() => services.kv.get('voice.local', 'autoTts'), { timeout: 20_000 }).toBe(true);
  expect(downloads.sort()).toEqual(['silero-vad', 'smart-turn-v3.2-cpu', voiceModel]);

  services.settings.update({ routing: { stt: 'auto' } });
  await auto.running;
  expect([record(), speech.sttModel()?.id]).toMatchObject([{ state: 'done', tries: 1 }, canary]);
  await removeSpeechModel(services, canary);
  await start();
  expect([record(), speech.sttModel()]).toMatchObject([{ state: 'declined' }, undefined]);
});

test('three failed starts end the automatic download, and a short disk begins none', async () => {
  let free = 2e9;
  const { start, record, downloads } = await autoInstalling({ installer: failing(canary), freeBytes: () => free });
  await start();
  expect([record(), downloads.includes(voiceModel)]).toEqual([undefined, false]);
  free = 1e11;
  for (let run = 0; run < 4; run++) await start();
  expect(downloads.filter((id) => id === canary)).toHaveLength(3);
  expect(record()).toMatchObject({ state: 'failed', tries: 3 });
});
