import type { GenerationKind } from '../../generation-kinds.ts';
import type { GenerationRequest } from '../../generation-request.ts';
import { spokenText } from '../../generation-request.ts';
import { geminiImageSize, geminiResolution } from './gemini-inputs.ts';

const imagePrices: [RegExp, { '1K': number; '2K'?: number; '4K'?: number }][] = [
  [/nano-banana-2/, { '1K': 0.0336, '2K': 0.0504, '4K': 0.113 }],
  [/3\.1-flash-lite-image/, { '1K': 0.0336 }],
  [/3\.1-flash-image/, { '1K': 0.067, '2K': 0.101, '4K': 0.151 }],
  [/3-pro-image|nano-banana-pro/, { '1K': 0.134, '2K': 0.134, '4K': 0.24 }],
  [/2\.5-flash-image/, { '1K': 0.039 }],
];

const videoUsdPerSecond = (5792 * 17.5) / 1_000_000;

export function geminiEstimateUsd(kind: GenerationKind, request: GenerationRequest, model: string): number | undefined {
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
