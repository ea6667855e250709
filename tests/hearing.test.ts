import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { errorText } from '../common/errors.ts';
import { mebibyte } from '../common/sizes.ts';
import { pcm16Bytes } from '../common/sound/pcm.ts';
import { gate } from '../fakes/model-server/steps.ts';
import { tone, toneWav, wavOf, withChunks } from '../runtime/media/audio/audio.test-support.ts';
import { wavFile } from '../runtime/media/audio/wav-file.ts';
import { transcriptionProvider, transcriptions } from '../runtime/media/hearing/hearing.test-support.ts';
import { damaged, sample } from '../runtime/media/samples.test-support.ts';
import { allSaid, readsOn } from './support/reads-on.ts';
import { launchRuntime } from './support/runtime.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { tempFolder } from './support/temp-folder.ts';
import { testModelServer } from './support/test-model-server.ts';

/** The built runtime with a scripted model, and a scripted transcription service on a paid key. */
async function hearing() {
  const company = await talkToModel();
  const { runtime } = company;
  const provider = await transcriptionProvider();
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: provider.baseUrl, apiKey: provider.key });
  const sttUse = async () => (await runtime.call('models.uses')).find(({ use }) => use === 'stt');
  await expect.poll(sttUse).toMatchObject({ kind: 'model', state: 'ready' });
  async function store(bytes: Buffer): Promise<string> {
    const path = join(tempFolder(), 'note.wav');
    writeFileSync(path, bytes);
    return (await runtime.call('files.uploadPath', { path })).id;
  }
  return { ...company, provider, store };
}

test('an attached WAV and a voice note reach the model as text', async () => {
  const { runtime, model, provider, store, say, lines, runsAre } = await hearing();
  provider.answer(transcriptions, { json: { text: 'The roof leaks.' } }, { json: { text: 'Call the roofer.' } });
  await say('What does she say?', { attachments: [{ fileId: await store(sample('sound.wav')) }] });
  expect((await model.nextRequest()).news).toContain('Transcript:\nThe roof leaks.');
  await runsAre('done');

  await say('', { attachments: [{ fileId: await store(toneWav()) }] });
  await expect.poll(() => model.requests.at(-1)?.news).toMatch(/Call the roofer\..*its words are the message text/s);
  expect((await lines()).filter(({ meta }) => meta.dictation)).toMatchObject([{ body: 'Call the roofer.' }]);
  expect([provider.posts.length, runtime.problems()]).toEqual([2, []]);
});

test('an hour of talk reaches the agent whole, attached or as a voice note', async () => {
  const { runtime, model, provider, store, say, runsAre } = await hearing();
  const words = Array.from({ length: 6000 }, (_, n) => `word${n}.`);
  const missing = (text = '') => words.filter((word) => !text.includes(word));
  provider.answer(transcriptions, { json: { text: words.join(' ') } }, { json: { text: words.join(' ') } });
  model.respond = readsOn();
  await say('What does she say?', { attachments: [{ fileId: await store(sample('sound.wav')) }] });
  await runsAre('done');
  expect([missing(model.requests[0]?.news).length > 0, missing(allSaid(model.requests))]).toEqual([true, []]);

  await say('', { attachments: [{ fileId: await store(toneWav()) }] });
  await expect.poll(() => missing(model.requests.at(-1)?.news)).toEqual([]);
  expect(runtime.problems()).toEqual([]);
});

test('a voice note whose paid hearing a crash cut off is answered, and sent again only when the person asks', async () => {
  const { runtime, model, provider, store, say, chatId } = await hearing();
  provider.answer(transcriptions, 'hang');
  await say('', { attachments: [{ fileId: await store(toneWav()) }] });
  await expect.poll(() => provider.posts.length).toBe(1);
  await runtime.stop('SIGKILL');

  const again = await launchRuntime({ data: runtime.data, fake: false });
  expect((await model.nextRequest()).news).toContain(
    'no transcript – an earlier try gave no text and may have been billed',
  );
  expect(provider.posts).toHaveLength(1);
  const voiceNote = async () =>
    (await again.call('messages.list', { conversationId: chatId })).find(({ meta }) => meta.dictation)!;
  await again.call('voice.retranscribe', { messageId: (await voiceNote()).id });
  expect([(await voiceNote()).body, provider.posts.length]).toEqual(['Hello there.', 2]);
});

test('paid use is checked before every piece, and after a billed piece no other provider is asked', async () => {
  const { runtime, provider, store } = await hearing();
  const listener = await testModelServer({ keys: [], models: ['voxtral'] });
  await runtime.call('accounts.add', { provider: 'compatible', baseUrl: listener.baseUrl });
  const models = () => runtime.call('models.list');
  await expect.poll(models).toContainEqual(expect.objectContaining({ model: 'voxtral' }));
  const allowPaid = (allowPaidFallback: boolean) =>
    runtime.call('settings.update', { routing: { stt: 'whisper-1', allowPaidFallback } });
  const hear = (fileId: string) => runtime.call('voice.transcribe', { fileId }).then(({ text }) => text, errorText);
  await allowPaid(true);
  const quarterHour = await store(wavFile(Array(900).fill(pcm16Bytes(tone(1)))));

  const firstPiece = gate();
  provider.answer(transcriptions, { json: { text: 'One.' }, wait: firstPiece.wait });
  const stopped = hear(quarterHour);
  await expect.poll(() => provider.posts.length).toBe(1);
  await allowPaid(false);
  firstPiece.open();
  expect([await stopped, provider.posts.length]).toEqual([
    expect.stringContaining('this transcription cannot continue'),
    1,
  ]);

  await allowPaid(true);
  expect(await hear(quarterHour)).toBe('Hello there. Hello there.');
  provider.answer(transcriptions, 'reset', { status: 401 });
  const short = await store(toneWav());
  listener.reply('Second.');
  expect([await hear(short), listener.requests.length]).toEqual(['Could not reach the transcription service.', 0]);
  expect(await hear(short)).toBe('Second.');
});

test('damaged recordings and bombs get an answer, and the runtime goes on', async () => {
  const { runtime, store } = await hearing();
  const noise = Buffer.alloc(26 * mebibyte, 'noisy');
  const bombs = [
    withChunks(toneWav(), 0, 3_500_000),
    wavOf(noise, { channels: 65_535, bits: 32 }),
    wavOf(noise, { rate: 2 ** 30 }),
  ];
  for (const bytes of [...damaged(sample('sound.wav'), 12), ...bombs].filter(({ length }) => length > 0)) {
    const outcome = await runtime
      .call('voice.transcribe', { fileId: await store(bytes) })
      .then(() => 'heard', errorText);
    expect(outcome).toMatch(/^heard$|^This recording/);
  }
  expect(runtime.problems()).toEqual([]);
});
