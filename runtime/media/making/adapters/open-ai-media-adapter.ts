import { OstrelError } from '../../../../common/errors.ts';
import { asObjects, asText } from '../../../../common/json.ts';
import { voiceFor } from '../../../../common/models/realtime-voices.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { accountHeaders } from '../../../models/http/account-headers.ts';
import { generationKinds } from '../generation-kinds.ts';
import type { GeneratedMedia, GenerationRequest } from '../generation-request.ts';
import { spokenText } from '../generation-request.ts';
import { failedIn, fallbackUnavailable } from '../http/error-marks.ts';
import type { ProviderCallContext } from '../http/provider-request.ts';
import { providerRequest } from '../http/provider-request.ts';
import { mediaMaxBytes, sniffImage } from '../http/sniff-answer.ts';
import { mediaTypeOf } from '../media-types.ts';
import { providerBaseUrl, readAudioAnswer, readJsonAnswer, readKey } from './adapter-steps.ts';
import type { AdapterTarget, MediaAdapter } from './media-adapter.ts';

const speechRetiredAt = Date.UTC(2027, 0, 6);
const retiredSpeech = /^(?:openai\/)?(?:tts-1|tts-1-hd|gpt-4o-mini-tts)(?:-\d{4}-\d\d-\d\d)?$/i;
const imagePrices = { low: 0.02, medium: 0.07, high: 0.25, auto: 0.25 };
const speechTypes = {
  mp3: { mime: 'audio/mpeg', extension: 'mp3' },
  wav: { mime: 'audio/wav', extension: 'wav' },
  opus: { mime: 'audio/ogg', extension: 'ogg' },
};

/** Also for every server that speaks OpenAI's API. */
export const openAiMediaAdapter: MediaAdapter = {
  provider: 'openai',
  kinds: () => ['image', 'speech'],

  estimateUsd(kind, request) {
    if (kind === 'image') return imagePrices[request.quality ?? 'auto'];
    return kind === 'speech' ? spokenText(request).length * 0.00003 : undefined;
  },

  async generate(kind, request, target, call) {
    if (kind === 'image') return image(request, target, call);
    if (kind === 'speech') return speech(request, target, call);
    throw new OstrelError('unavailable', 'OpenAI-compatible endpoints make no music, sound effects or video.');
  },
};

export function isRetiredSpeechModel(provider: string, model: string, now: number): boolean {
  return provider === 'openai' && now >= speechRetiredAt && retiredSpeech.test(model);
}

export function retiredSpeechError(model: string, where: string): OstrelError {
  return fallbackUnavailable(`OpenAI turned ${model} off on 06.01.2027. Choose another speech model (${where}).`);
}

async function image(
  { prompt, size, quality }: GenerationRequest,
  target: AdapterTarget,
  call: ProviderCallContext,
): Promise<GeneratedMedia> {
  const { what } = generationKinds.image;
  const { model } = target;
  const unlessAuto = (value?: string) => (value === 'auto' ? undefined : value);
  const answer = await providerRequest(call, {
    what,
    url: `${providerBaseUrl(target, what)}/images/generations`,
    headers: await bearer(target),
    json: {
      model,
      prompt,
      n: 1,
      response_format: /gpt-image/i.test(model) ? undefined : 'b64_json',
      size: unlessAuto(size),
      quality: unlessAuto(quality),
    },
    max: Math.ceil(1.4 * mediaMaxBytes.image) + 64 * 1024,
  });
  const [made] = asObjects(readJsonAnswer(answer, what).data);
  const data = asText(made?.b64_json);
  if (!data) throw failedIn('answered', `${what} returned no image (only base64 answers are accepted).`);
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length > mediaMaxBytes.image) throw failedIn('answered', 'The generated image is larger than 20 MB.');
  if (!sniffImage(bytes)) throw failedIn('answered', `${what} returned data that is not a PNG, JPEG or WebP image.`);
  const revisedPrompt = firstChars(asText(made?.revised_prompt), 2000) || undefined;
  return { bytes, ...mediaTypeOf(bytes, '', 'image'), meta: { revisedPrompt } };
}

async function speech(
  request: GenerationRequest,
  target: AdapterTarget,
  call: ProviderCallContext,
): Promise<GeneratedMedia> {
  const { what } = generationKinds.speech;
  const { model, account } = target;
  if (isRetiredSpeechModel(account.provider, model, call.clock.now()))
    throw retiredSpeechError(model, 'Settings › Models › Text to speech');
  const { format = 'mp3', voice: wish } = request;
  const voice =
    account.provider === 'openai'
      ? voiceFor('openai', wish, ['fable', 'nova', 'onyx'], 'alloy')
      : wish?.trim() || 'alloy';
  const answer = await providerRequest(call, {
    what,
    url: `${providerBaseUrl(target, what)}/audio/speech`,
    headers: await bearer(target),
    json: { model, input: spokenText(request), response_format: format, voice },
    max: mediaMaxBytes.speech,
  });
  return { bytes: readAudioAnswer(answer, what), ...speechTypes[format], meta: { voice } };
}

/** A local server needs no key. */
async function bearer({ apiKey }: AdapterTarget): Promise<Record<string, string>> {
  return accountHeaders(await readKey(apiKey));
}
