import { clamp } from '../../../../../common/clamp.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import type { GenerationKind } from '../../generation-kinds.ts';
import type { GenerationRequest } from '../../generation-request.ts';
import { pixelSize, sungLyrics } from '../../generation-request.ts';

/** Models of fal.ai that take the same input and are priced alike. */
interface FalFamily {
  pattern: RegExp;
  kind: GenerationKind;
  input(request: GenerationRequest): JsonObject;
  usd(request: GenerationRequest): number;
}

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

export function falFamily(model: string): FalFamily | undefined {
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
