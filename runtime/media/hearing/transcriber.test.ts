import { expect, test } from 'vitest';
import { attachmentOf } from '../../../common/records/message.ts';
import { pcm16Bytes } from '../../../common/sound/pcm.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import type { MediaAnswer } from '../../../fakes/media-provider/media-provider.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { tone, toneWav } from '../audio/audio.test-support.ts';
import { wavFile } from '../audio/wav-file.ts';
import { sample } from '../samples.test-support.ts';
import { formFields, hearingCompany, transcriptionProvider, transcriptions } from './hearing.test-support.ts';
import { hearingRetryable } from './hearing-errors.ts';
import { transcribePiece } from './http/transcribe-pieces.ts';
import { quietSplitPoints } from './http/transcription-pieces.ts';
import { transcriptText } from './stored-transcript.ts';

const asFile = { purpose: 'file' } as const;
const says = (text: string) => ({ json: { text } });

test('a recording is heard once, with the language and the vocabulary, and stored without secrets', async () => {
  const { services, service, record } = await hearingCompany();
  const provider = await service();
  services.settings.update({ voice: { vocabulary: ['Tamsel', 'dana@example.org', 'Dana Ortiz', 'Ada'] } });
  provider.answer(transcriptions, says(` The key is ${provider.key}. `));
  const { id } = await record(sample('sound.webm'), 'a.webm');
  const hear = () => services.stt.hearFile(id, { ...asFile, language: 'de-AT' });

  const text = 'The key is [redacted].';
  expect([...(await Promise.all([hear(), hear()])), await hear()]).toEqual([
    { text, by: 'service' },
    { text, by: 'service' },
    { text },
  ]);
  expect(await Promise.all(provider.posts.map(formFields))).toEqual([
    {
      file: 'dictation.webm video/webm',
      model: 'whisper-1',
      response_format: 'json',
      language: 'de',
      prompt: 'Ada, Dana Ortiz, Tamsel',
    },
  ]);
});

test('silence costs no request, and whoever says their own name alone is heard', async () => {
  const { services, service, record } = await hearingCompany();
  const provider = await service();
  provider.answer(transcriptions, says('Ortiz, Dana.'));
  const [silence, name] = [await record(wavFile([Buffer.alloc(32_000)])), await record()];
  expect(await services.stt.transcribe({ fileId: silence.id })).toEqual({ text: '' });
  expect(await services.stt.hearFile(name.id, asFile)).toMatchObject({ text: 'Ortiz, Dana.' });
  expect(provider.posts).toHaveLength(1);
});

test.each([
  [503, true],
  [400, false],
])('a recording that met HTTP %i is heard again by itself: %s', async (status, again) => {
  const { services, service, record } = await hearingCompany();
  (await service()).answer(transcriptions, { status });
  expect(hearingRetryable(await services.stt.hearFile((await record()).id, asFile).catch((error) => error))).toBe(
    again,
  );
});

test.each<[string, MediaAnswer, boolean]>([
  ['rejected the account', { status: 401 }, false],
  ['limit was reached', { status: 429 }, false],
  ['did not accept the audio', { status: 400 }, false],
  ['Could not reach', { status: 307, headers: { location: '/elsewhere' } }, false],
  ['Could not reach', 'reset', true],
  ['invalid answer', { json: { text: 7 } }, true],
  ['answer is too large', says('a'.repeat(2 ** 20)), true],
  ['no usable text', says(' '), true],
])(
  'after "%s" (%#) a second provider is asked only when the first cannot have billed',
  async (words, answer, billed) => {
    const { services, service, listener, local, record } = await hearingCompany();
    (await service()).answer(transcriptions, answer, answer, answer);
    const hear = async () => services.stt.hearFile((await record()).id, asFile);
    await expect(hear()).rejects.toThrow(words);

    const second = (await listener()).reply('“Second.”');
    expect(await hear().catch(hearingRetryable)).toEqual(billed ? false : { text: 'Second.', by: 'listener' });
    if (!billed) return;
    local(async () => ({ text: 'On this PC.' }));
    expect([await hear(), second.requests]).toEqual([{ text: 'On this PC.', by: 'local' }, []]);
  },
);

test('a request that hangs times out as one that was sent', async () => {
  const provider = await transcriptionProvider();
  provider.answer(transcriptions, 'hang');
  const call = { url: `${provider.baseUrl}/audio/transcriptions`, dictation: true, fetch: streamFetch, timeoutMs: 20 };
  const piece = { bytes: toneWav(), mime: 'audio/wav', name: 'dictation.wav' };
  await expect(transcribePiece(call, piece)).rejects.toMatchObject({ code: 'timeout', details: { phase: 'sent' } });
});

test('a long recording is cut where it is quiet', () => {
  const samples = tone(100, { rate: 1000, hz: 110 }).fill(0, 33_000, 33_100).fill(0, 10_000, 11_000);
  expect(quietSplitPoints({ samples, sampleRate: 1000 }, 40_000)[0]).toBe(33_025);
});

test('a format that only the host decodes goes up as WAV, and a transcript says when it is only the beginning', async () => {
  const { services, service, record } = await hearingCompany();
  const provider = await service();
  const { id } = await record(sample('film.mov'), 'film.mov');
  await expect(services.stt.hearFile(id, asFile)).rejects.toThrow('This recording format cannot be transcribed');
  services.host.media = {
    audio: async () => ({ pcm: pcm16Bytes(tone(1)), startMs: 0, durationMs: hourMs, partial: true }),
  };
  const text = '[Only the first minute of this 60-minute recording is transcribed.]\nHello there.';
  expect([(await services.stt.hearFile(id, asFile)).text, transcriptText(services.db, id)]).toEqual([text, text]);
  expect(await Promise.all(provider.posts.map(formFields))).toMatchObject([{ file: 'dictation.wav audio/wav' }]);
});

test('the plan hears first, renews a refused token once, and its failure is never the last word', async () => {
  const { services, plan, signIn, renewBy, record } = await hearingCompany();
  const writeToken = signIn();
  renewBy(() => writeToken('second-token'));
  plan.answer(/^\/backend-api\/transcribe$/, { status: 401 }, says('Planned.'));
  const hear = async () => services.stt.transcribe({ fileId: (await record()).id });
  expect([services.stt.state(), await hear()]).toEqual(['ready', { text: 'Planned.', by: 'plan' }]);
  expect(plan.posts[1]?.headers).toMatchObject({
    authorization: 'Bearer second-token',
    'chatgpt-account-id': 'chatgpt-1',
  });
  expect(await formFields(plan.posts[1]!)).toEqual({ file: 'dictation.wav audio/wav' });
  await expect(hear()).rejects.toThrow('Speech to text is not set up yet');
  expect(plan.posts).toHaveLength(4);
});

test('on a plan that runs on credits, a renewed token does not send a heard piece again', async () => {
  const { services, plan, signIn, renewBy, record } = await hearingCompany();
  signIn();
  renewBy(() => {});
  services.accounts.save({ ...services.accounts.get('codex')!, credits: true });
  services.settings.update({ routing: { allowPaidFallback: true } });
  const pcm = Buffer.alloc(11 * 60 * 32_000);
  services.host.media = { audio: async () => ({ pcm, startMs: 0, durationMs: 660_000, partial: false }) };
  plan.answer(/transcribe/, says('One.'), { status: 401 }, says('One.'), says('Two.'));
  const { id } = await record(sample('film.mov'), 'film.mov');
  await expect(services.stt.hearFile(id, asFile)).rejects.toThrow('rejected the account');
  expect(plan.posts).toHaveLength(2);
});

test('an agent gets a fresh transcript, and the second time the saved one', async () => {
  const { services, service, record, chat, say, mara } = await hearingCompany();
  const provider = await service();
  const [conversationId, file] = [chat([mara]), await record()];
  say(conversationId, 'Listen.', { attachments: [attachmentOf(file)] });
  const ask = () => toolsOf(services, mara, { conversationId })('media.transcribe', { fileId: file.id });
  expect([await ask(), await ask()]).toMatchObject(Array(2).fill({ structured: { transcript: 'Hello there.' } }));
  expect(provider.posts).toHaveLength(1);
});

test('a listening model steps in for the plan, and gets the chat as context without the names of accounts', async () => {
  const { services, plan, signIn, listener, record, chat, say, mara } = await hearingCompany();
  signIn();
  plan.answer(/transcribe/, 'reset');
  const model = (await listener()).reply('Yes, send it.', '"[NO SPEECH]"');
  const chatId = chat([mara]);
  say(chatId, 'Shall I mail ben@example.org the offer?', { authorId: mara });
  const hear = async () => services.stt.transcribe({ fileId: (await record()).id, chatId });
  expect([await hear(), (await hear()).text]).toEqual([
    { text: 'Yes, send it.', by: 'listener', planMissed: true },
    '',
  ]);
  expect(model.requests[0]?.input).toContain('"""Shall I mail the offer?"""\n\nTranscribe this dictation.');
  expect(model.requests[0]?.raw).toContain('input_audio');
});

test('what people say to each other in a call is not kept as sound, whether it could be written down or not', async () => {
  const { services, service, record, chat, ann, mara } = await hearingCompany();
  const provider = await service();
  const hear = async (chatId: string) => {
    const { id: fileId } = await record();
    await services.stt.transcribe({ fileId, chatId, live: true }).catch(() => {});
    services.clock.advance(3 * minuteMs);
    services.files.reclaim([]);
    services.files.reconcileOrphans();
    await services.files.reclaimer.idle();
    return services.files.get(fileId) !== undefined;
  };
  const ofPeople = chat([], { people: [ann] });
  expect([await hear(chat([mara])), await hear(ofPeople)]).toEqual([true, false]);
  provider.answer(transcriptions, { status: 400, json: {} });
  expect(await hear(ofPeople)).toBe(false);
});

test("this PC's model marks unsure words, spells no secret in them, and reads no compressed format", async () => {
  const { services, local, record, service } = await hearingCompany();
  const { key } = await service();
  services.settings.update({ routing: { stt: 'local' } });
  const hear = async (text: string, bytes?: Buffer) => {
    local(async () => ({
      text,
      words: text.split(' ').map((word, at) => ({ text: word, start: 0, end: 1, confidence: at ? 0.2 : 1 })),
    }));
    return services.stt.transcribe({ fileId: (await record(bytes)).id });
  };
  expect(await hear('Pay cash')).toMatchObject({ text: 'Pay cash', marks: [{ start: 4, end: 8, pct: 20 }] });
  expect(JSON.stringify(await hear(`Use ${key}`))).not.toContain('media-key');
  await expect(hear('', sample('sound.mp3'))).rejects.toThrow('reads WAV recordings only');
});

test.each([
  [{ stt: 'off' }, 'off', 'Speech to text is turned off'],
  [{ stt: 'local' }, 'missing', "You chose this device's own speech model"],
  [{ allowPaidFallback: false }, 'missing', 'runs only on an account billed per use'],
])('with %j nothing is sent, and the refusal says what to set up', async (routing, state, words) => {
  const { services, service, record } = await hearingCompany();
  const provider = await service();
  services.settings.update({ routing });
  await expect(services.stt.hearFile((await record()).id, asFile)).rejects.toThrow(words);
  expect([services.stt.state(), provider.posts]).toEqual([state, []]);
});
