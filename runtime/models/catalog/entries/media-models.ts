import type { MediaFunction } from '../../../../common/models/model-uses.ts';

interface MediaModel {
  provider: string;
  model: string;
  name: string;
  function: MediaFunction;
  relCost: number;
}

const rows: [provider: string, model: string, name: string, does: MediaFunction, relCost: number][] = [
  ['elevenlabs', 'eleven_v4', 'Eleven v4', 'tts', 0.15],
  ['elevenlabs', 'eleven_text_to_sound_v2', 'Eleven Sound Effects v2', 'sound', 0.15],
  ['elevenlabs', 'music_v2_5', 'Eleven Music v2.5', 'music', 0.3],
  ['fal', 'minimax/h3-max-turbo/text-to-video', 'MiniMax H3 Max Turbo', 'video', 0.3],
  ['fal', 'fal-ai/minimax-music/v2.6', 'MiniMax Music 2.6', 'music', 0.3],
  ['fal', 'fal-ai/elevenlabs/sound-effects/v2', 'ElevenLabs Sound Effects v2', 'sound', 0.05],
  ['fal', 'fal-ai/z-image/turbo', 'Z-Image Turbo', 'image', 0.02],
  ['google', 'gemini-nano-banana-2.1', 'Nano Banana 2.1', 'image', 0.04],
  ['google', 'lyria-3.5', 'Lyria 3.5', 'music', 0.15],
  ['google', 'lyria-3-clip-preview', 'Lyria 3 Clip', 'music', 0.35],
];

/** The media-only providers list nothing over HTTP: these are their models. */
export const mediaModels: readonly MediaModel[] = rows.map(([provider, model, name, does, relCost]) => ({
  provider,
  model,
  name,
  function: does,
  relCost,
}));

export function mediaModel(provider: string, model: string): MediaModel | undefined {
  const bare = model.replace(/^models\//, '');
  return mediaModels.find((entry) => entry.provider === provider && entry.model === bare);
}
