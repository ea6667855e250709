import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import type { AccountProvider } from '../../../../common/models/providers.ts';
import type { MediaAnswer } from '../../../../fakes/media-provider/media-provider.ts';
import { testMediaProvider } from '../../../../tests/support/test-media-provider.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import { streamFetch } from '../../../net/outgoing/stream-fetch.ts';
import { readWav } from '../../audio/audio.test-support.ts';
import { sample } from '../../samples.test-support.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import type { GenerationRequest } from '../generation-request.ts';
import type { CallPhase } from '../http/error-marks.ts';
import { mediaAdapterFor } from './media-adapter-for.ts';

const gemini = { image: 'models/gemini-nano-banana-2.1', speech: 'gemini-3.8-flash-tts', video: 'gemini-omni-flash' };
const fal = { image: 'fal-ai/z-image/turbo', video: 'minimax/h3-max-turbo/text-to-video' };
const image = { bytes: Buffer.from('png'), mime: 'image/png' };

async function adapters(now = Date.UTC(2027, 0, 5)) {
  const server = await testMediaProvider();
  const call = { fetch: streamFetch, clock: { now: () => now }, deadlineMs: now + 20_000 };
  const make = (
    provider: AccountProvider,
    model: string,
    kind: GenerationKind,
    request: Partial<GenerationRequest> = {},
  ) => {
    const account = anAccount({ provider, baseUrl: server.baseUrl + (provider === 'google' ? '/openai' : '') });
    return mediaAdapterFor(provider)!.generate(
      kind,
      { prompt: 'jazz', ...request },
      { account, model, apiKey: async () => server.key },
      call,
    );
  };
  return { server, make };
}

test.each<[AccountProvider, string, GenerationKind, Partial<GenerationRequest>, string, JsonObject, string, number]>([
  [
    'openai',
    'gpt-image-1',
    'image',
    { size: 'auto', quality: 'low' },
    '/images/generations',
    { model: 'gpt-image-1', prompt: 'jazz', n: 1, quality: 'low' },
    'image/png',
    0.02,
  ],
  [
    'openai',
    'tts-1',
    'speech',
    { text: 'Hello', voice: 'Puck', format: 'opus' },
    '/audio/speech',
    { model: 'tts-1', input: 'Hello', response_format: 'opus', voice: 'ballad' },
    'audio/ogg',
    0.00015,
  ],
  [
    'elevenlabs',
    'eleven_v4',
    'speech',
    { voice: 'George', language: 'de' },
    '/text-to-speech/JBFqnCBsd6RMkjVDRZzb?output_format=mp3_44100_128',
    { text: 'jazz', model_id: 'eleven_v4', language_code: 'de' },
    'audio/mpeg',
    0.00032,
  ],
  [
    'elevenlabs',
    'music_v2_5',
    'music',
    { lyrics: ' la ', durationS: 61 },
    '/music?output_format=mp3_44100_128',
    { prompt: 'jazz\n\nLyrics:\nla', model_id: 'music_v2_5', music_length_ms: 61_000 },
    'audio/mpeg',
    0.3,
  ],
  [
    'fal',
    fal.image,
    'image',
    {},
    `/${fal.image}`,
    { prompt: 'jazz', image_size: 'square_hd', num_images: 1, output_format: 'png', enable_safety_checker: true },
    'image/png',
    0.01,
  ],
  [
    'fal',
    'fal-ai/minimax-music/v2.6',
    'music',
    {},
    '/fal-ai/minimax-music/v2.6',
    { prompt: 'jazz, a song', is_instrumental: false, lyrics_optimizer: true },
    'audio/mpeg',
    0.15,
  ],
  [
    'fal',
    fal.video,
    'video',
    { durationS: 20, aspect: '1:1', image },
    '/minimax/h3-max-turbo/image-to-video',
    {
      prompt: 'jazz',
      duration: 15,
      resolution: '768P',
      prompt_expansion_mode: 'balanced',
      image_url: 'data:image/png;base64,cG5n',
    },
    'video/mp4',
    0.628,
  ],
  [
    'google',
    gemini.image,
    'image',
    { size: '1536x1024', quality: 'high' },
    '/interactions',
    {
      model: 'gemini-nano-banana-2.1',
      input: 'jazz',
      store: false,
      response_format: { type: 'image', aspect_ratio: '3:2', image_size: '2K' },
    },
    'image/jpeg',
    0.0514,
  ],
  [
    'google',
    gemini.speech,
    'speech',
    { voice: 'alloy' },
    '/interactions',
    expect.objectContaining({ generation_config: { speech_config: [{ voice: 'Kore' }] } }),
    'audio/wav',
    0.001,
  ],
  [
    'google',
    'lyria-3.5',
    'music',
    { instrumental: true, lyrics: 'la', durationS: 30 },
    '/interactions',
    { model: 'lyria-3.5', store: false, input: 'jazz\n\nInstrumental only, no vocals.\n\nLength: about 30 seconds.' },
    'audio/mpeg',
    0.08,
  ],
])('%s: %s makes %s', async (provider, model, kind, request, path, json, mime, usd) => {
  const { server, make } = await adapters();
  expect(await make(provider, model, kind, request)).toMatchObject({ mime });
  expect(server.posts.map((post) => [post.path, post.json])).toEqual([[path, json]]);
  expect(mediaAdapterFor(provider)?.estimateUsd(kind, { prompt: 'jazz', ...request }, model)).toBeCloseTo(usd, 6);
});

test('a key reaches neither the origin that a download is redirected to, nor the one of a result', async () => {
  const { server, make } = await adapters();
  expect((await make('google', gemini.video, 'video')).bytes).toEqual(sample('film.mp4'));
  await make('fal', fal.image, 'image');
  const elsewhere = server.requests.filter(({ headers }) => headers.host?.startsWith('localhost'));
  expect(elsewhere).toHaveLength(2);
  expect(JSON.stringify(elsewhere)).not.toContain(server.key);
});

const foreignJob = { request_id: '1', status_url: 'http://localhost:1/status', response_url: 'http://localhost:1/' };

test.each<[RegExp, MediaAnswer[], string, CallPhase, boolean]>([
  [/turbo/, [{ json: foreignJob }], 'returned an unusable job', 'sent', false],
  [/status/, [{ status: 503 }, { json: { status: 'FAILED' } }], 'lost track of its job', 'sent', true],
  [/job-1$/, [{ status: 404 }, { status: 404 }], 'was not found', 'answered', false],
  [/job-1$/, [{ json: { has_nsfw_concepts: [true] } }], 'blocked by its safety checker', 'answered', false],
  [/job-1$/, [{ json: { images: [{ url: 'http://192.168.0.1/a.png' }] } }], 'no usable file link', 'answered', false],
  [/cdn/, [{ status: 403 }, { status: 403 }], 'could not be downloaded', 'answered', false],
])(
  'a job that fal.ai took fails at %s with its phase, and is never queued again',
  async (path, answers, words, phase, cancels) => {
    const { server, make } = await adapters();
    server.answer(path, ...answers);
    await expect(make('fal', fal.image, 'image')).rejects.toMatchObject({
      message: expect.stringContaining(words),
      details: { phase },
    });
    await expect.poll(() => server.requests.some(({ method }) => method === 'PUT')).toBe(cancels);
    expect(server.posts).toHaveLength(1);
  },
);

test("Gemini's own words explain a missing picture, and its raw speech becomes a WAV", async () => {
  const { server, make } = await adapters();
  server.answer(/interactions/, {
    json: { steps: [{ type: 'model_output', content: [{ type: 'text', text: 'I\ncannot.' }] }] },
  });
  await expect(make('google', gemini.image, 'image')).rejects.toThrow(
    'returned no image. The model answered: "I cannot."',
  );
  const { bytes, durationMs } = await make('google', gemini.speech, 'speech');
  expect([readWav(bytes).sampleRate, durationMs]).toEqual([24_000, 500]);
});

test('a speech model that OpenAI retired is refused there and nowhere else', async () => {
  const { make } = await adapters(Date.UTC(2027, 0, 6));
  await expect(make('openai', 'tts-1', 'speech')).rejects.toThrow('OpenAI turned tts-1 off');
  await expect(make('compatible', 'tts-1', 'speech')).resolves.toMatchObject({ mime: 'audio/mpeg' });
});
