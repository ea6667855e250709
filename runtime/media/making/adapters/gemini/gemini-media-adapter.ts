import { OstrelError } from '../../../../../common/errors.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../../../common/json.ts';
import { voiceFor } from '../../../../../common/models/realtime-voices.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { firstChars, oneLine } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { hasMark } from '../../../../../machine/files/byte-marks.ts';
import { wavFile } from '../../../audio/wav-file.ts';
import { type GenerationKind, generationKinds } from '../../generation-kinds.ts';
import {
  type GeneratedMedia,
  type GenerationRequest,
  pixelSize,
  spokenText,
  sungLyrics,
} from '../../generation-request.ts';
import { failedIn, fallbackUnavailable, phaseDetails } from '../../http/error-marks.ts';
import { type ProviderAnswer, type ProviderCallContext, providerRequest } from '../../http/provider-request.ts';
import { mediaMaxBytes } from '../../http/sniff-answer.ts';
import { mediaTypeOf } from '../../media-types.ts';
import { providerBaseUrl, providerKeyHeader, readJsonAnswer } from '../adapter-steps.ts';
import { fetchResultFile } from '../fetch-result-file.ts';
import type { MediaAdapter } from '../media-adapter.ts';
import { pollUntilDone } from '../waiting.ts';

const aspects = ['1:1', '2:3', '3:2', '3:4', '4:3', '4:5', '5:4', '9:16', '16:9', '21:9'];
const videoResolutions = new Map(
  Object.entries({ '360p': '360p', '480p': '360p', '720p': '720p', '1080p': '1080p', '4k': '4k' }),
);
const voices =
  `Zephyr Puck Charon Kore Fenrir Leda Orus Aoede Callirrhoe Autonoe Enceladus Iapetus Umbriel Algieba Despina
  Erinome Algenib Rasalgethi Laomedeia Achernar Alnilam Schedar Gacrux Pulcherrima Achird Zubenelgenubi Vindemiatrix
  Sadachbia Sadaltager Sulafat`.split(/\s+/);

const geminiInputs = { image, speech, music, video };

const imagePrices: [RegExp, { '1K': number; '2K'?: number; '4K'?: number }][] = [
  [/nano-banana-2/, { '1K': 0.0336, '2K': 0.0504, '4K': 0.113 }],
  [/3\.1-flash-lite-image/, { '1K': 0.0336 }],
  [/3\.1-flash-image/, { '1K': 0.067, '2K': 0.101, '4K': 0.151 }],
  [/3-pro-image|nano-banana-pro/, { '1K': 0.134, '2K': 0.134, '4K': 0.24 }],
  [/2\.5-flash-image/, { '1K': 0.039 }],
];

const videoUsdPerSecond = (5792 * 17.5) / 1_000_000;
const smallAnswerBytes = 256 * 1024;

const kindPatterns: [GenerationKind, RegExp][] = [
  ['speech', /(?:^|[-_.])tts(?:[-_.]|$)/],
  ['music', /^lyria(?!.*realtime)/],
  ['video', /gemini-omni/],
  ['image', /^(?!.*imagen).*(?:nano-banana|(?:^|[-_.])image(?:[-_.]|$))/],
];

export const geminiMediaAdapter: MediaAdapter = {
  provider: 'google',
  kinds,
  estimateUsd: (kind, request, model) => geminiEstimateUsd(kind, request, model.toLowerCase()),

  async generate(kind, request, target, call) {
    if (kind === 'sound') throw fallbackUnavailable('The Gemini API makes no sound effects.');
    if (!kinds(target.model).includes(kind))
      throw fallbackUnavailable(`${target.model} makes no ${kind} on the Gemini API.`);
    const model = bareName(target.model);
    const base = providerBaseUrl(target, generationKinds[kind].what).replace(/\/openai$/, '');
    const job = { kind, base, call, headers: await providerKeyHeader(target, 'x-goog-api-key') };
    const { block, said } = await geminiInteraction(job, { model, ...geminiInputs[kind](request, model) });
    const data = asText(block.data);
    const { raw, type } = data
      ? { raw: Buffer.from(data, 'base64'), type: asText(block.mime_type) }
      : await geminiFile(job, asText(block.uri));
    const meta = {
      model,
      voice: kind === 'speech' ? geminiVoice(request) : undefined,
      lyrics: (kind === 'music' && firstChars(said, 2000)) || undefined,
    };
    const isPcm = kind === 'speech' && !hasMark(raw, 'RIFF') && /^$|l16|pcm/i.test(type);
    const media = isPcm
      ? wavOf(raw, type, asNumber(block.sample_rate))
      : { bytes: raw, ...mediaTypeOf(raw, type, kind) };
    return { ...media, meta };
  },
};

function kinds(model: string): GenerationKind[] {
  const kind = kindPatterns.find(([, pattern]) => pattern.test(bareName(model).toLowerCase()))?.[0];
  return kind ? [kind] : [];
}

function bareName(model: string): string {
  return model.replace(/^models\//, '');
}

function wavOf(pcm: Buffer, type: string, sampleRate = 0): GeneratedMedia {
  const rate = sampleRate > 0 ? sampleRate : Number(/rate=(\d+)/i.exec(type)?.[1]) || 24_000;
  const samples = Math.floor(pcm.length / 2);
  const bytes = wavFile([pcm.subarray(0, 2 * samples)], rate);
  return { bytes, mime: 'audio/wav', extension: 'wav', durationMs: Math.round((samples / rate) * 1000) };
}

interface GeminiJob {
  kind: Exclude<GenerationKind, 'sound'>;
  base: string;
  headers: Record<string, string>;
  call: ProviderCallContext;
}

/** The block that holds what was made, and what the model said beside it. */
async function geminiInteraction(
  { kind, base, headers, call }: GeminiJob,
  fields: JsonObject,
): Promise<{ block: JsonObject; said: string }> {
  const { what } = generationKinds[kind];
  const max = kind === 'video' ? 64 * mebibyte : Math.ceil(1.4 * mediaMaxBytes[kind]) + smallAnswerBytes;
  const json = { ...fields, store: false };
  const sent = await providerRequest(call, { what, url: `${base}/interactions`, json, headers, max }).catch((error) => {
    if (kind === 'speech' || !(error instanceof OstrelError) || error.code !== 'rate_limited') throw error;
    throw new OstrelError(
      'rate_limited',
      `${what}: the Gemini API limit was reached. Image, music and video models have no free tier – they need a key with billing turned on (Google AI Studio).`,
      { details: error.details, retryAfterMs: error.retryAfterMs },
    );
  });
  const { steps, status } = readJsonAnswer(sent, what);
  const blocks = asObjects(steps).flatMap(({ type, content }) => (type === 'model_output' ? asObjects(content) : []));
  const said = blocks
    .flatMap(({ type, text }) => (type === 'text' ? asText(text) : []))
    .join('\n')
    .trim();
  if (status === 'failed' || status === 'cancelled') {
    throw new OstrelError(
      'unavailable',
      `${what} failed on the Gemini API (its safety filters may have blocked it).${quoted(said)}`,
    );
  }
  const wanted = kind === 'image' || kind === 'video' ? kind : 'audio';
  const block = blocks.findLast(({ type, data, uri }) => type === wanted && (asText(data) || asText(uri)));
  if (!block) throw failedIn('answered', `${what} returned no ${kind === 'speech' ? 'audio' : kind}.${quoted(said)}`);
  return { block, said };
}

/** Only the file's name is taken from the link: the key goes to the account's own server. */
async function geminiFile({ kind, base, headers, call }: GeminiJob, uri: string): Promise<ProviderAnswer> {
  const { what } = generationKinds[kind];
  const name = /\/files\/([a-z\d][a-z\d-]{0,39})/i.exec(uri)?.[1];
  if (!name) throw failedIn('answered', `${what} returned no usable file.`);
  const url = `${base}/files/${name}`;
  await pollUntilDone(call, what, async () => {
    const { state } = readJsonAnswer(
      await providerRequest(call, { what, url, method: 'GET', headers, max: smallAnswerBytes }),
      what,
    );
    if (state === 'FAILED') throw failedIn('answered', `${what} failed while the Gemini API stored the file.`);
    return state === 'ACTIVE' || undefined;
  }).catch((error) => {
    throw error instanceof OstrelError
      ? new OstrelError(error.code, error.message, { details: phaseDetails('answered') })
      : failedIn('answered', `${what} did not finish.`);
  });
  return fetchResultFile(call, `${url}:download?alt=media`, kind, headers);
}

function quoted(said: string): string {
  const words = oneLine(said);
  return words && ` The model answered: "${firstChars(words, 200)}${words.length > 200 ? '…' : ''}"`;
}

function geminiEstimateUsd(kind: GenerationKind, request: GenerationRequest, model: string): number | undefined {
  switch (kind) {
    case 'image': {
      const prices = imagePrices.find(([pattern]) => pattern.test(model))?.[1] ?? { '1K': 0.15 };
      const { sizeClass = '1K' } = geminiImageSize(request, model);
      return (prices[sizeClass] ?? prices['1K']) + (request.image ? 0.003 : 0.001);
    }
    case 'speech': {
      const tokens = Math.max(1, spokenText(request).length / 12) * 25;
      const usdPerMillion = model.includes('flash-lite-tts') ? 12 : model.includes('3.8-flash-tts') ? 18 : 20;
      return Math.max(0.001, (tokens * usdPerMillion) / 1_000_000);
    }
    case 'music':
      return model.includes('clip') ? 0.04 : 0.08;
    case 'video': {
      const resolution = geminiResolution(request);
      return (
        videoUsdPerSecond * (resolution === '4k' ? 3 : resolution === '1080p' ? 1.5 : 1) * (request.durationS ?? 10)
      );
    }
    case 'sound':
      return undefined;
  }
}

// What an interaction of the Gemini API is asked, by what is made. Models are named without "models/".

function geminiImageSize(request: GenerationRequest, model: string): { aspect?: string; sizeClass?: '2K' | '4K' } {
  const size = pixelSize(request);
  const distance = (aspect: string) => {
    const [across = 1, down = 1] = aspect.split(':').map(Number);
    return size ? Math.abs(Math.log(size.width / size.height / (across / down))) : 0;
  };
  const aspect = size && aspects.reduce((best, next) => (distance(next) < distance(best) ? next : best));
  if (/flash-lite-image|2\.5-flash-image/i.test(model)) return { aspect };
  const longer = size ? Math.max(size.width, size.height) : 0;
  return { aspect, sizeClass: longer > 2752 ? '4K' : longer > 1584 || request.quality === 'high' ? '2K' : undefined };
}

function geminiVoice({ voice = '' }: GenerationRequest): string {
  return /^voice(?:key)?_[\w-]{1,100}$/.test(voice) ? voice : voiceFor('google', voice, voices, 'Kore');
}

function geminiResolution({ resolution = '' }: GenerationRequest): string | undefined {
  return videoResolutions.get(resolution);
}

function image(request: GenerationRequest, model: string): JsonObject {
  const { prompt, image } = request;
  const { aspect, sizeClass } = geminiImageSize(request, model);
  return {
    input: image ? [{ type: 'text', text: prompt }, imageBlock(image)] : prompt,
    response_format: { type: 'image', aspect_ratio: aspect, image_size: sizeClass },
  };
}

function speech(request: GenerationRequest, model: string): JsonObject {
  const { text, prompt } = request;
  const hasStyle = text && prompt && text !== prompt && !/preview/i.test(model);
  const annotations = hasStyle ? [{ type: 'speech_metadata', style: firstChars(prompt, 500) }] : undefined;
  return {
    input: [{ type: 'user_input', content: [{ type: 'text', text: spokenText(request), annotations }] }],
    response_format: { type: 'audio' },
    generation_config: { speech_config: [{ voice: geminiVoice(request) }] },
  };
}

function music(request: GenerationRequest, model: string): JsonObject {
  const { prompt, instrumental, durationS } = request;
  const lyrics = sungLyrics(request);
  const paragraphs = presentTexts([
    prompt,
    instrumental && 'Instrumental only, no vocals.',
    lyrics && `Lyrics:\n${lyrics}`,
    !!durationS && !/clip/i.test(model) && `Length: about ${Math.round(durationS)} seconds.`,
  ]);
  return { input: paragraphs.join('\n\n') };
}

function video(request: GenerationRequest): JsonObject {
  const { prompt, durationS, image, aspect } = request;
  const text = durationS ? `${prompt}\n\nLength: about ${durationS} seconds.` : prompt;
  return {
    input: image ? [imageBlock(image), { type: 'text', text }] : text,
    response_format: {
      type: 'video',
      delivery: 'uri',
      aspect_ratio: aspect === '16:9' || aspect === '9:16' ? aspect : undefined,
      resolution: geminiResolution(request),
    },
  };
}

function imageBlock({ bytes, mime }: { bytes: Buffer; mime: string }): JsonObject {
  return { type: 'image', data: bytes.toString('base64'), mime_type: mime };
}
