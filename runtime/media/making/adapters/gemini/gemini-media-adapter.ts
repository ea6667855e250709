import { asNumber, asText } from '../../../../../common/json.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { hasMark } from '../../../../../machine/files/byte-marks.ts';
import { wavFile } from '../../../audio/wav-file.ts';
import type { GenerationKind } from '../../generation-kinds.ts';
import { generationKinds } from '../../generation-kinds.ts';
import type { GeneratedMedia } from '../../generation-request.ts';
import { fallbackUnavailable } from '../../http/error-marks.ts';
import { mediaTypeOf } from '../../media-types.ts';
import { providerBaseUrl, providerKeyHeader } from '../adapter-steps.ts';
import type { MediaAdapter } from '../media-adapter.ts';
import { geminiInputs, geminiVoice } from './gemini-inputs.ts';
import { geminiFile, geminiInteraction } from './gemini-interaction.ts';
import { geminiEstimateUsd } from './gemini-prices.ts';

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
