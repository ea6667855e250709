import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import type { MediaAnswer } from '../../../../fakes/media-provider/media-provider.ts';
import { encodePng } from '../../../../machine/png/png-codec.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { withLocalSpeech } from '../../../../tests/support/speech-models.ts';
import { abilitiesReport } from '../../../models/abilities/abilities-report.ts';
import { modelUsesReport } from '../../../models/uses/model-uses-report.ts';
import { createFaceTask } from '../../../org/agents/face-task.ts';
import { noteColleagues } from '../../../visibility/colleague-turn.ts';
import { makingCompany } from '../making.test-support.ts';
import { generationRoutes } from '../routes/generation-routes.ts';

const mayBeCharged = 'The provider may already have made and charged it';

test('what is made is stored in the chat, described and booked once', async () => {
  const { services, connect, call, chatId, spent } = await makingCompany();
  await connect('fal');
  const picture = JSON.parse((await call('media.image', { prompt: 'A red fox!' })).text);
  expect(services.media.library.get(picture.fileId)).toMatchObject({
    name: 'a-red-fox.png',
    conversationId: chatId,
    description: 'Generated image (fal:fal-ai/z-image/turbo): A red fox!',
    tags: ['generated', 'image'],
  });
  const film = JSON.parse((await call('media.video', { prompt: '…', imageFileId: picture.fileId })).text);
  expect(film).toMatchObject({ mime: 'video/mp4', ui: expect.stringContaining('"kind":"video"') });
  expect(services.files.get(film.fileId)?.name).toBe('generated.mp4');
  expect(spent().sort()).toEqual([
    [0.01, `media:${picture.fileId}`],
    [0.23, `media:${film.fileId}`],
  ]);
  expect((await call('media.video', { prompt: 'Again', imageFileId: film.fileId })).text).toBe(
    'imageFileId must be a stored image.',
  );
});

test.each<[string, MediaAnswer, { byPlan?: true; warns?: true; books?: true }]>([
  ['a refused key', { status: 401 }, { byPlan: true }],
  ['a refused prompt', { status: 400 }, {}],
  ['a failing server', { status: 500 }, {}],
  ['a dropped connection', 'reset', { warns: true }],
  [
    'an answer that is no picture',
    { json: { data: [{ b64_json: 'bm8gcGljdHVyZQ==' }] } },
    { warns: true, books: true },
  ],
])('after %s the plan is tried only if nothing can have been billed', async (_, answer, { byPlan, warns, books }) => {
  const { services, provider, codex, connect, signInToCodex, call, spent } = await makingCompany();
  await connect('openai');
  await signInToCodex();
  services.settings.update({ routing: { image: 'gpt-image-1' } });
  provider.answer(/images/, answer);
  const { text, isError } = await call('media.image', { prompt: 'A fox' });
  expect([provider.posts.length, codex.turns.length, isError]).toEqual([1, byPlan ? 1 : 0, !byPlan]);
  expect(text.includes('Settings › Models. Made with the ChatGPT plan instead.')).toBe(!!byPlan);
  expect(text.includes(mayBeCharged)).toBe(!!warns);
  expect(spent()).toEqual(books ? [[0.25, `media:run:${call.turn.runId}`]] : []);
});

test('what is billed asks first when the sender of a mail wants it', async () => {
  const { services, mara, ann, provider, connect, call, spent } = await makingCompany();
  await connect('fal');
  const callFor = (who: string) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
    noteColleagues(services, runId, [who]);
    return toolsOf(services, mara, { runId });
  };
  const picture = callFor('app:post')('media.image', { prompt: 'A fox' });
  await expect
    .poll(() => services.security.requests())
    .toMatchObject([{ capability: 'money', summary: expect.stringContaining('about 0.01 USD') }]);
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect([(await picture).isError, provider.posts, spent()]).toEqual([true, [], []]);

  withLocalSpeech(services);
  expect((await callFor('app:post')('media.speak', { text: 'Hello' })).isError).toBe(false);
  expect((await callFor(ann)('media.image', { prompt: 'A fox' })).isError).toBe(false);
  expect((await call('media.image', { prompt: 'A fox' })).isError).toBe(false);
});

test('paid use is checked when the route is chosen, and again right before the request', async () => {
  const { services, provider, connect, call, spent } = await makingCompany();
  const { settings, accounts } = services;
  await connect('elevenlabs');
  vi.spyOn(accounts, 'apiKey').mockImplementation(async () => {
    settings.update({ routing: { allowPaidFallback: false } });
    return provider.key;
  });
  withLocalSpeech(services);
  expect((await call('media.speak', { text: 'Hello' })).text).toMatch(
    /so this speech generation cannot continue.* Made with the local voice instead/,
  );
  expect((await call('media.sound', { prompt: 'Door' })).text).toContain(
    'every sound effect generation model here runs only on an account billed per use',
  );
  expect([provider.posts, spent()]).toEqual([[], []]);
});

test('a key that nobody picked is not billed while the plan can make the picture', async () => {
  const { provider, codex, connect, signInToCodex, call } = await makingCompany();
  await connect('openai');
  await signInToCodex();
  codex.play = async () => ({});
  expect((await call('media.image', { prompt: 'A fox' })).text).toBe(
    'Codex made no image. Try a plainer description. To use your key instead, choose gpt-image-1 for Images in Settings › Models.',
  );
  expect(provider.posts).toEqual([]);
});

test('the routing decides who speaks, and the reports say the same', async () => {
  const { services, provider, connect, call } = await makingCompany();
  const speak = async (routing: object) => {
    services.settings.update({ routing });
    return (await call('media.speak', { text: 'Hello', voice: 'Rachel' })).text;
  };
  await connect('openai');
  await connect('elevenlabs');
  expect(await speak({ tts: 'kokoro-tts' })).toContain(':kokoro-tts"');
  expect(await speak({ speech: 'eleven_v4' })).toContain('"voice":"George (default)"');
  const uses = (await modelUsesReport(services)).map(({ use, kind, state, name }) => [use, kind, state, name]);
  expect(uses).toContainEqual(['speech', 'model', 'ready', 'Eleven v4']);
  expect(uses).toContainEqual(['video', 'none', 'off', undefined]);
  expect(abilitiesReport(services)).toContainEqual({ id: 'speak', state: 'ready', source: 'Eleven v4 · ElevenLabs' });
  expect(await speak({ speech: 'off' })).toBe('Speech generation is turned off (Settings › Models › Speech).');
  services.settings.update({ routing: { speech: 'auto', tts: 'local' } });
  expect(generationRoutes(services, 'speech').first?.via).not.toBe('model');
  expect(provider.posts).toHaveLength(2);
});

test('a stop cancels the queued job and books nothing', async () => {
  const { provider, connect, call, spent } = await makingCompany();
  await connect('fal');
  provider.answer(/status/, 'hang');
  const making = call('media.music', { prompt: 'Slow piano' });
  await expect.poll(() => provider.requests.at(-1)?.path).toContain('status');
  call.stop();
  expect((await making).isError).toBe(true);
  await expect.poll(() => provider.requests.at(-1)?.path).toContain('cancel');
  expect(spent()).toEqual([]);
});

test('an agent wears the portrait that its run made, shrunk when it is too heavy', async () => {
  const { services, mara, ben, provider, connect, call } = await makingCompany();
  await connect('openai');
  const heavy = await encodePng({ width: 700, height: 700, channels: 3, pixels: randomBytes(700 * 700 * 3) });
  provider.answer(/images/, { json: { data: [{ b64_json: heavy.toString('base64') }] } });
  const { fileId } = JSON.parse((await call('media.image', { prompt: 'Me' })).text);
  expect((await toolsOf(services, ben)('agents.update', { avatar: { fileId } })).text).toContain('my own run made');
  await call('agents.update', { avatar: { fileId } });
  expect(services.files.get(services.agents.require(mara).avatar.value)).toMatchObject({
    name: 'portrait.png',
    width: 512,
  });

  // A photo that the person chose stays until they ask for a new portrait.
  const photo = services.agents.update(mara, { avatar: { kind: 'image', value: 'a'.repeat(64) } });
  expect((await call('agents.update', { avatar: { fileId } })).text).toContain('a photo the person chose');
  createFaceTask(services, photo, { again: 1 });
  expect((await call('agents.update', { avatar: { fileId } })).isError).toBe(false);
});
