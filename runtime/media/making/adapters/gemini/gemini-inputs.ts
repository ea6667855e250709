// What an interaction of the Gemini API is asked, by what is made. Models are named without "models/".

import type { JsonObject } from '../../../../../common/json.ts';
import { voiceFor } from '../../../../../common/models/realtime-voices.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import type { GenerationRequest } from '../../generation-request.ts';
import { pixelSize, spokenText, sungLyrics } from '../../generation-request.ts';

const aspects = ['1:1', '2:3', '3:2', '3:4', '4:3', '4:5', '5:4', '9:16', '16:9', '21:9'];
const videoResolutions = new Map(
  Object.entries({ '360p': '360p', '480p': '360p', '720p': '720p', '1080p': '1080p', '4k': '4k' }),
);
const voices =
  `Zephyr Puck Charon Kore Fenrir Leda Orus Aoede Callirrhoe Autonoe Enceladus Iapetus Umbriel Algieba Despina
  Erinome Algenib Rasalgethi Laomedeia Achernar Alnilam Schedar Gacrux Pulcherrima Achird Zubenelgenubi Vindemiatrix
  Sadachbia Sadaltager Sulafat`.split(/\s+/);

export const geminiInputs = { image, speech, music, video };

export function geminiImageSize(
  request: GenerationRequest,
  model: string,
): { aspect?: string; sizeClass?: '2K' | '4K' } {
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

export function geminiVoice({ voice = '' }: GenerationRequest): string {
  return /^voice(?:key)?_[\w-]{1,100}$/.test(voice) ? voice : voiceFor('google', voice, voices, 'Kore');
}

export function geminiResolution({ resolution = '' }: GenerationRequest): string | undefined {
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
