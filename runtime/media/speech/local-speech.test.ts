import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { errorText } from '../../../common/errors.ts';
import { localSpeechModel } from '../../../common/models/helper-speech-models.ts';
import { pcm16ToFloat } from '../../../common/sound/pcm.ts';
import { speechModelDir } from '../../../machine/files/speech-model-places.ts';
import { canary, parakeet, plantModel, voiceModel, withLocalSpeech } from '../../../tests/support/speech-models.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { modelUsesReport } from '../../models/uses/model-uses-report.ts';
import { readWav } from '../audio/audio.test-support.ts';
import { soundFile } from '../audio/wav-file.ts';
import { noteChecksums } from './install/model-damage.ts';
import { removeSpeechModel } from './install/remove-speech-model.ts';
import { speakLocally } from './voice/speak-locally.ts';

async function speaking(parts: Parameters<typeof withLocalSpeech>[1] = {}) {
  const services = await testServices();
  const local = withLocalSpeech(services, parts);
  return {
    ...local,
    services,
    logged: (message: string) => services.log.entries.filter((entry) => entry.message === message).length,
    choose(id: string, manner?: string) {
      plantModel(services.paths.data, id, manner);
      services.settings.update({ voice: id === voiceModel ? { localTts: id } : { localStt: id } });
    },
    async hear(seconds: number, language?: string) {
      const wav = soundFile(new Float32Array(seconds * 8000).fill(0.1), 8000);
      const { id, mime, name } = await services.files.put(wav, 'note.wav');
      return local.speech.hear({ fileId: id, mime, name, language, dictation: true });
    },
  };
}

test('a model is loaded for its first recording, changes its language, and leaves after five idle minutes', async () => {
  const { choose, hear, logged, timers } = await speaking();
  await expect(hear(1)).rejects.toThrow('No local speech model is downloaded on this PC (Settings › Models).');
  choose(canary);
  expect([await hear(0.05), logged('local speech model loaded')]).toEqual([{ text: '' }, 0]);
  expect(await Promise.all([hear(2, 'de'), hear(30, 'fr-CA')])).toMatchObject([
    { text: 'Heard 2 s in de.', words: [{ text: 'Heard', start: 0, end: 0.58 }] },
    { text: 'Heard 16 s in fr. Heard 14 s in fr.', segments: [{ start: 0 }, { end: 30 }] },
  ]);
  await timers.pass(5 * 60_000);
  expect([logged('local speech model loaded'), logged('local speech model unloaded (idle)')]).toEqual([1, 1]);
  expect((await hear(1)).text).toBe('Heard 1 s in en.');
});

test.each([
  ['exit', 'Canary 180M Flash could not be loaded. Download it again (Settings › Models).'],
  ['broken', 'Canary 180M Flash could not be loaded. Download it again (Settings › Models).'],
  ['crash', 'Canary 180M Flash could not transcribe this recording.'],
])('a model that does "%s" fails its job only', async (manner, text) => {
  const { choose, hear } = await speaking();
  choose(canary, manner);
  await expect(hear(1)).rejects.toMatchObject({ code: 'unavailable', message: expect.stringContaining(text) });
  choose(canary);
  expect((await hear(1)).text).toBe('Heard 1 s in en.');
});

test.each(['broken', 'crash'])(
  'a model that fails as "%s" is downloaded again only when its files have changed',
  async (manner) => {
    const { services, speech, choose, hear } = await speaking();
    const { data } = services.paths;
    choose(canary, manner);
    await noteChecksums(data, localSpeechModel(canary)!);
    await expect(hear(1)).rejects.toThrow('could not');
    expect(speech.sttModel()?.id).toBe(canary);

    writeFileSync(join(speechModelDir(data, { id: canary }), 'encoder.int8.onnx'), 'flipped');
    await expect(hear(1)).rejects.toThrow('could not');
    expect(speech.sttModel()).toBeUndefined();
  },
);

test('a damaged detector is passed over, and fetched again', async () => {
  const { services, speech, choose, hear, downloads } = await speaking();
  choose(canary);
  plantModel(services.paths.data, 'silero-vad', 'flipped');
  expect((await hear(1)).text).toBe('Heard 1 s in en.');
  await speech.pulls.ensureTurn();
  expect(downloads).toContain('silero-vad');
});

test('short memory unloads idle models, and refuses only a large one', async () => {
  const { choose, hear, logged } = await speaking({
    hardware: () => ({ totalRamMb: 4096, freeRamMb: 100, cpuCores: 2 }),
  });
  choose(canary);
  await hear(1);
  choose(parakeet);
  await expect(hear(1)).rejects.toMatchObject({ details: { memory: true } });
  choose(canary);
  await hear(1);
  expect(logged('local speech model loaded')).toBe(2);
});

test('an engine that does not load is left alone for ten minutes', async () => {
  const engine = join(tempFolder(), 'engine.cjs');
  writeFileSync(engine, 'module.exports = {};');
  const { speech, services } = await speaking({ engine });
  expect((await speech.models()).engine.error).toBe('The local speech engine could not be loaded on this PC.');
  writeFileSync(engine, 'exports.OfflineRecognizer = class {};');
  expect([(await speech.models()).engine.ready, speech.runsHere()]).toEqual([false, false]);
  services.clock.advance(10 * 60_000);
  expect([(await speech.models()).engine.ready, speech.runsHere()]).toEqual([true, true]);
});

test('the voice speaks at 24 kHz, four lines at once, and a process that hangs is ended', async () => {
  const { choose, speech, timers } = await speaking();
  choose(voiceModel);
  const { audio, ...rest } = await speech.speak({ text: ' Hello   you. ', voice: '42' });
  expect(rest).toEqual({ sampleRate: 24_000, durationMs: 100 });
  expect(pcm16ToFloat(Buffer.from(audio, 'base64'))[100]).toBeCloseTo(0.9);
  await expect(speech.speak({ text: '会议在三点' })).rejects.toThrow('The local voice speaks no Chinese.');
  await expect(speech.speak({ text: 'a'.repeat(2001) })).rejects.toThrow('at most 2000 characters');

  const hanging = Promise.allSettled([1, 2, 3, 4].map(() => speech.speak({ text: 'Hang' })));
  await expect(speech.speak({ text: 'Hello' })).rejects.toMatchObject({ code: 'conflict' });
  await timers.pass(3 * 60_000);
  expect((await hanging).map(({ status }) => status)).toEqual(Array(4).fill('rejected'));
  expect((await speech.speak({ text: 'Hello' })).durationMs).toBe(50);
});

test('a long text fetches the voice without choosing it, and becomes one file with pauses', async () => {
  const { services } = await speaking();
  const statuses: string[] = [];
  const request = { prompt: '', text: 'Das ist nicht gut. '.repeat(120), voice: 'Kore' };
  const { bytes, ...spoken } = await speakLocally(services, request, { onStatus: (text) => statuses.push(text) });
  expect(statuses).toEqual([
    'downloading the local voice (Supertonic 3, 129 MB)',
    'speaking part 1 of 2',
    'speaking part 2 of 2',
  ]);
  expect(spoken).toMatchObject({
    model: 'local:supertonic-3-int8',
    voice: '0',
    language: 'de',
    durationMs: 8 * 2840 + 250,
  });
  expect(readWav(bytes).samples.length).toBe(24 * (8 * 2840 + 250));
  expect(services.settings.get().voice.localTts).toBeFalsy();

  const hang = { prompt: 'Hang' };
  await expect(speakLocally(services, hang, { timeoutMs: 1 })).rejects.toThrow('The local voice took too long.');
  await expect(speakLocally(services, hang, { signal: AbortSignal.abort() })).rejects.toThrow('Stopped.');
});

test('a voice that the person removed comes back only when they choose it', async () => {
  const { services, speech } = await speaking();
  const speak = () => speech.speak({ text: 'Hello' }).then(() => 'spoken', errorText);
  await speech.pull(voiceModel, { auto: true, choose: () => false });
  expect(await speak()).toBe('spoken');
  await removeSpeechModel(services, voiceModel);
  await speech.fetchVoice();
  expect(await speak()).toContain('No local voice is downloaded');
  await speech.pull(voiceModel);
  expect(await speak()).toBe('spoken');
});

test('a model picked for a use is downloaded, and then hears what the person dictates', async () => {
  const { services, pulls } = await speaking();
  const stt = async () => (await modelUsesReport(services)).find(({ use }) => use === 'stt');
  expect(await stt()).toMatchObject({ kind: 'none', thisPc: true, action: { kind: 'download-model', target: canary } });
  await services.localSpeech.pull(canary);
  expect([await stt(), pulls.at(-1)]).toMatchObject([
    { kind: 'this-pc', state: 'ready', modelId: canary },
    { state: 'done' },
  ]);
  const { id } = await services.files.put(soundFile(new Float32Array(16_000).fill(0.1), 16_000), 'sound.wav');
  expect(await services.stt.hearFile(id, { purpose: 'file' })).toMatchObject({ by: 'local', text: 'Heard 1 s in en.' });
});
