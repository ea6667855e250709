import { clamp } from '../../../../common/clamp.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import { generationKinds } from '../generation-kinds.ts';
import type { GenerationRequest } from '../generation-request.ts';
import { spokenText, sungLyrics } from '../generation-request.ts';
import { fallbackUnavailable } from '../http/error-marks.ts';
import { providerRequest } from '../http/provider-request.ts';
import { mediaMaxBytes } from '../http/sniff-answer.ts';
import { mediaTypeOf } from '../media-types.ts';
import { listedKind, providerBaseUrl, providerKeyHeader, readAudioAnswer } from './adapter-steps.ts';
import type { MediaAdapter } from './media-adapter.ts';

const defaultVoice = 'JBFqnCBsd6RMkjVDRZzb';
const outputFormats = { mp3: 'mp3_44100_128', wav: 'wav_24000', opus: 'opus_48000_64' };

interface Order {
  path: string;
  json: JsonObject;
  format?: GenerationRequest['format'];
  voice?: string;
}

export const elevenLabsAdapter: MediaAdapter = {
  provider: 'elevenlabs',
  kinds,

  estimateUsd(kind, request, model) {
    if (kind === 'speech')
      return (spokenText(request).length / 1000) * (/flash|turbo|conversational/.test(model) ? 0.04 : 0.08);
    if (kind === 'music') return 0.15 * Math.max(1, Math.ceil((request.durationS ?? 300) / 60));
    return kind === 'sound' ? 0.12 : undefined;
  },

  async generate(kind, request, target, call) {
    const { model } = target;
    if (kind === 'image' || kind === 'video') throw fallbackUnavailable('ElevenLabs makes no images or video.');
    if (!kinds(model).includes(kind)) throw fallbackUnavailable(`${model} makes no ${kind} on ElevenLabs.`);
    const { what } = generationKinds[kind];
    const { path, json, format = 'mp3', voice } = { speech, sound, music }[kind](request, model);
    const answer = await providerRequest(call, {
      what,
      url: `${providerBaseUrl(target, what)}${path}?output_format=${outputFormats[format]}`,
      headers: await providerKeyHeader(target, 'xi-api-key'),
      json: { ...json, model_id: model },
      max: mediaMaxBytes[kind],
    });
    const bytes = readAudioAnswer(answer, what);
    return { bytes, ...mediaTypeOf(bytes, answer.type, kind), meta: { model, voice } };
  },
};

function kinds(model: string): GenerationKind[] {
  const listed = listedKind('elevenlabs', model);
  if (listed) return [listed];
  if (model.includes('text_to_sound')) return ['sound'];
  if (model.startsWith('music_v')) return ['music'];
  return /^eleven_(?!.*(?:sts|ttv))/.test(model) ? ['speech'] : [];
}

function speech(request: GenerationRequest, model: string): Order {
  const { voice = '', language, format } = request;
  const id = /^[a-z\d]{16,32}$/i.test(voice) ? voice : defaultVoice;
  const takesLanguage = language && !model.includes('multilingual_v2');
  return {
    path: `/text-to-speech/${id}`,
    json: { text: spokenText(request), language_code: takesLanguage ? language.slice(0, 8) : undefined },
    format,
    voice: id === defaultVoice ? 'George (default)' : id,
  };
}

function sound({ prompt, durationS, loop }: GenerationRequest): Order {
  return {
    path: '/sound-generation',
    json: { text: prompt, duration_seconds: durationS && clamp(durationS, 0.5, 30), loop: loop || undefined },
  };
}

function music(request: GenerationRequest): Order {
  const { prompt, durationS, instrumental } = request;
  const lyrics = sungLyrics(request);
  return {
    path: '/music',
    json: {
      prompt: lyrics ? `${prompt}\n\nLyrics:\n${lyrics}` : prompt,
      music_length_ms: durationS && clamp(Math.round(durationS * 1000), 3000, 600_000),
      force_instrumental: instrumental || undefined,
    },
  };
}
