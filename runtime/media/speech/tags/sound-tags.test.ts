import { expect, test } from 'vitest';
import { pcm16Bytes } from '../../../../common/sound/pcm.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { canary, plantModel, withLocalSpeech } from '../../../../tests/support/speech-models.ts';
import { companyWithModels } from '../../../models/helper-calls/helper-calls.test-support.ts';
import { soundFile } from '../../audio/wav-file.ts';
import { sample } from '../../samples.test-support.ts';
import { soundFields } from './sound-labels.ts';

/** Six seconds, of which the third to the fifth have this level. */
const sound = (level: number) => new Float32Array(96_000).fill(level, 32_000, 80_000);

async function tagging() {
  const company = await companyWithModels();
  const { services } = company;
  const call = toolsOf(services, services.agents.create({ name: 'Mara', createdBy: 'human' }).id);
  const ask = async (tool: string, bytes: Buffer, name: string, more = {}) => {
    const { id: fileId } = await services.files.put(bytes, name);
    await services.media.idle();
    return (await call(tool, { fileId, ...more })).structured;
  };
  const listen = (level: number) =>
    ask('media.listen', soundFile(sound(level), 16_000), 'yard.wav', { question: 'What?' });
  return { ...company, ...withLocalSpeech(services), ask, listen };
}

test('listening on this PC fetches the sound model, and transcribes only where it heard speech', async () => {
  const { services, speech, listen, pulls } = await tagging();
  await speech.pull(canary);
  expect(await listen(0.8)).toMatchObject({
    sounds: ['Dog 0:02–0:05 (0.90)'],
    soundsSpan: '0:00–0:06',
    transcriptNote: expect.stringContaining('No speech was recognised'),
  });
  expect([pulls.at(-1), speech.tagger.loaded]).toMatchObject([{ id: 'ced-mini', state: 'done', auto: true }, true]);
  expect(await listen(0.2)).toMatchObject({ sounds: ['Speech 0:02–0:05 (0.90)'], transcript: 'Heard 6 s in en.' });
  expect(speech.tagger.loaded).toBe(false);

  plantModel(services.paths.data, 'ced-mini', 'exit');
  expect(await listen(0.3)).toMatchObject({
    soundsNote: 'No sounds: CED Mini could not be loaded on this PC.',
    transcript: 'Heard 6 s in en.',
  });
});

test('a listening model gets tags only from a sound model that is there', async () => {
  const { services, connect, listen, downloads } = await tagging();
  const { server } = await connect('gemini-2.5-flash', { free: true });
  await listen(0.8);
  plantModel(services.paths.data, 'ced-mini');
  await listen(0.9);
  expect([server.requests.map(({ raw }) => raw.includes('Dog 0:02–0:05')), downloads]).toEqual([[false, true], []]);
});

test('the first look at a video starts the download, and the next has its sounds', async () => {
  const { services, speech, ask } = await tagging();
  const frames = [
    {
      data: sample('picture.jpg'),
      mime: 'image/jpeg',
      width: 48,
      height: 32,
      atMs: 0,
      scene: false,
    },
  ];
  services.host.media = {
    keyframes: async () => ({ frames, durationMs: 6000, width: 48, height: 32 }),
    audio: async () => ({ pcm: pcm16Bytes(sound(0.8)), durationMs: 6000, startMs: 0, partial: false }),
  };
  const look = () => ask('media.look', sample('film.mp4'), 'film.mp4');
  expect(await look()).toMatchObject({
    soundsNote: expect.stringContaining('(CED Mini, 48 MB) is being downloaded once'),
  });
  expect(await look()).toMatchObject({ sounds: ['Dog 0:02–0:05 (0.90)'] });
  expect(soundFields(await speech.tagger.tag(sound(0.8), { startMs: 60_000, budgetMs: 1e-9 }))).toMatchObject({
    sounds: ['No sound recognised clearly.'],
    soundsNote: expect.stringContaining('Only 1:00 was tagged (time limit).'),
  });
});
