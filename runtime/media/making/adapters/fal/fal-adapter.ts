import { clamp } from '../../../../../common/clamp.ts';
import { OstrelError } from '../../../../../common/errors.ts';
import { asObjects, asText, isPlainObject, type JsonObject } from '../../../../../common/json.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { timeLimit } from '../../../../../common/time/time-limit.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { discardBody } from '../../../../models/http/read-body.ts';
import { type GenerationKind, generationKinds } from '../../generation-kinds.ts';
import { type GenerationRequest, pixelSize, sungLyrics } from '../../generation-request.ts';
import { type CallPhase, failedIn, fallbackUnavailable, withPhase } from '../../http/error-marks.ts';
import { type ProviderCallContext, providerRequest } from '../../http/provider-request.ts';
import { mediaTypeOf } from '../../media-types.ts';
import { listedKind, providerBaseUrl, providerKeyHeader, readJsonAnswer } from '../adapter-steps.ts';
import { fetchResultFile } from '../fetch-result-file.ts';
import type { MediaAdapter } from '../media-adapter.ts';
import { pollUntilDone, retryOnceIfTransient } from '../waiting.ts';

const cancelLimitMs = 3 * secondMs;
const aspects = ['21:9', '16:9', '4:3', '1:1', '3:4', '9:16'];
const usdPerSecond = { '480P': 0.025, '768P': 0.04, '1080P': 0.08 };

const families: FalFamily[] = [
  {
    pattern: /^minimax\/h3-max/,
    kind: 'video',
    input: ({ prompt, durationS, resolution, image, aspect }) => ({
      prompt,
      duration: videoSeconds(durationS),
      resolution: videoResolution(resolution),
      prompt_expansion_mode: 'balanced',
      image_url: image && `data:${image.mime};base64,${image.bytes.toString('base64')}`,
      aspect_ratio: image ? undefined : aspects.find((known) => known === aspect),
    }),
    usd: ({ durationS, resolution }) => usdPerSecond[videoResolution(resolution)] * (videoSeconds(durationS) + 0.7),
  },
  {
    pattern: /minimax-music/,
    kind: 'music',
    input(request) {
      const { prompt, instrumental = false } = request;
      const lyrics = firstChars(sungLyrics(request), 3500);
      // The model refuses a prompt of fewer than ten characters.
      const longEnough = [prompt, `${prompt}, a song`].find(({ length }) => length >= 10) ?? `${prompt}, a short song`;
      return {
        prompt: firstChars(longEnough, 2000),
        lyrics: lyrics || undefined,
        is_instrumental: instrumental,
        lyrics_optimizer: (!lyrics && !instrumental) || undefined,
      };
    },
    usd: () => 0.15,
  },
  {
    pattern: /elevenlabs\/sound-effects/,
    kind: 'sound',
    input: ({ prompt, durationS, loop }) => ({
      text: prompt,
      output_format: 'mp3_44100_128',
      duration_seconds: durationS && clamp(durationS, 0.5, 22),
      loop: loop || undefined,
    }),
    usd: ({ durationS = 22 }) => 0.002 * clamp(durationS, 0.5, 22),
  },
  {
    pattern: /z-image|flux-2/,
    kind: 'image',
    input: (request) => ({
      prompt: request.prompt,
      image_size: imageSize(request) ?? 'square_hd',
      num_images: 1,
      output_format: 'png',
      enable_safety_checker: true,
    }),
    usd(request) {
      const { width = 1024, height = 1024 } = imageSize(request) ?? {};
      return 0.005 * Math.ceil((width * height) / 1_000_000);
    },
  },
];

export const falAdapter: MediaAdapter = {
  provider: 'fal',

  kinds(model) {
    const kind = listedKind('fal', model) ?? falFamily(model)?.kind;
    return kind ? [kind] : [];
  },

  estimateUsd(kind, request, model) {
    const family = falFamily(model);
    return family?.kind === kind ? family.usd(request) : undefined;
  },

  async generate(kind, request, target, call) {
    const { what } = generationKinds[kind];
    const { model } = target;
    const family = falFamily(model);
    if (family?.kind !== kind) throw fallbackUnavailable(`${model} makes no ${kind} on fal.ai.`);
    const endpoint = request.image ? model.replace(/\/text-to-video$/, '/image-to-video') : model;
    const { jobId, output } = await runFalJob(call, {
      what,
      base: providerBaseUrl(target, what),
      endpoint,
      input: family.input(request),
      headers: await providerKeyHeader(target, 'Key'),
    });
    const { has_nsfw_concepts: blocked, images, video, audio } = output;
    if (kind === 'image' && Array.isArray(blocked) && blocked[0] === true) {
      throw failedIn('answered', `${what} on fal.ai was blocked by its safety checker. Rephrase the prompt.`);
    }
    const file = kind === 'image' ? asObjects(images)[0] : kind === 'video' ? video : audio;
    if (!isPlainObject(file)) throw failedIn('answered', `${what} on fal.ai returned no file.`);
    const { raw, type } = await fetchResultFile(call, file.url, kind);
    const declared = typeof file.content_type === 'string' ? file.content_type : type;
    return { bytes: raw, ...mediaTypeOf(raw, declared, kind), meta: { model: endpoint, jobId } };
  },
};

/** Models of fal.ai that take the same input and are priced alike. */
interface FalFamily {
  pattern: RegExp;
  kind: GenerationKind;
  input(request: GenerationRequest): JsonObject;
  usd(request: GenerationRequest): number;
}

function falFamily(model: string): FalFamily | undefined {
  return families.find(({ pattern }) => pattern.test(model));
}

function videoSeconds(durationS = 5): number {
  return clamp(durationS, 1, 15);
}

function videoResolution(resolution = ''): keyof typeof usdPerSecond {
  if (resolution === '1080p') return '1080P';
  return ['360p', '480p'].includes(resolution) ? '480P' : '768P';
}

function imageSize(request: GenerationRequest): { width: number; height: number } | undefined {
  const size = pixelSize(request);
  return size && { width: clamp(size.width, 256, 2048), height: clamp(size.height, 256, 2048) };
}

interface FalOrder {
  what: string;
  base: string;
  endpoint: string;
  input: JsonObject;
  headers: Record<string, string>;
}

/** Queues a job, waits for it and reads its result. A job that is given up is cancelled. */
async function runFalJob(call: ProviderCallContext, order: FalOrder): Promise<{ jobId: string; output: JsonObject }> {
  const { what, headers } = order;
  const { jobId, statusUrl, responseUrl, cancelUrl } = await submit(call, order);
  const get = async (url: string, phase: CallPhase) =>
    readJsonAnswer(await providerRequest(call, { what, url, method: 'GET', headers, max: mebibyte }), what, phase);

  const last = await pollUntilDone(call, what, async () => {
    const answer = await get(statusUrl, 'sent');
    if (answer.status === 'COMPLETED') return answer;
    if (answer.status === 'IN_QUEUE' || answer.status === 'IN_PROGRESS') return undefined;
    throw failedIn('sent', `${what} on fal.ai lost track of its job.`);
  }).catch((error) => {
    if (cancelUrl)
      call.fetch(cancelUrl, { method: 'PUT', headers, signal: timeLimit(cancelLimitMs) }).then(discardBody, () => {});
    throw withPhase(error, 'sent', `${what} on fal.ai did not finish.`);
  });

  const result = () => get(responseUrl, 'answered');
  try {
    return { jobId, output: await (last.error ? result() : retryOnceIfTransient(call, what, result)) };
  } catch (error) {
    if (error instanceof OstrelError && error.code === 'bad_request') throw error;
    if (!last.error)
      throw withPhase(error, 'answered', `${what} on fal.ai finished, but its result could not be read.`);
    const type = asText(last.error_type);
    throw new OstrelError(
      'unavailable',
      `${what} failed on fal.ai${/^[a-z][a-z_]{0,40}$/.test(type) ? ` (${type})` : ''}.`,
    );
  }
}

async function submit(call: ProviderCallContext, { what, base, endpoint, input, headers }: FalOrder) {
  const secondsLeft = Math.max(1, Math.floor((call.deadlineMs - call.clock.now()) / secondMs));
  const answer = await providerRequest(call, {
    what,
    url: `${base}/${endpoint.split('/').map(encodeURIComponent).join('/')}`,
    json: input,
    headers: {
      ...headers,
      'X-Fal-Request-Start-Timeout': String(secondsLeft),
      'X-Fal-Object-Lifecycle-Preference': JSON.stringify({ expiration_duration_seconds: 3600 }),
    },
    max: mebibyte,
  });
  const job = readJsonAnswer(answer, what, 'sent');
  // The key goes to these links, so they must lead to the account's own server.
  const [statusUrl, responseUrl, cancelUrl] = [job.status_url, job.response_url, job.cancel_url].map((link) => {
    const url = tryParseUrl(asText(link));
    return url?.origin === new URL(base).origin ? url.href : undefined;
  });
  const jobId = firstChars(asText(job.request_id), 100);
  if (jobId && statusUrl && responseUrl) return { jobId, statusUrl, responseUrl, cancelUrl };
  throw failedIn('sent', `${what} on fal.ai returned an unusable job.`);
}
