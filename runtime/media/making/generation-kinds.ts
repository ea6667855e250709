import type { MediaFunction } from '../../../common/models/model-uses.ts';
import { secondMs } from '../../../common/time/durations.ts';

export type GenerationKind = 'image' | 'speech' | 'music' | 'sound' | 'video';

interface KindFacts {
  what: string;
  noun: string;
  where: string;
  /** How the person gets a way to make it. */
  keys: string;
  use: MediaFunction;
  limitMs: number;
  /** Where the adapter knows no price. For a video, per second. */
  defaultUsd: number;
}

export const generationKinds: Record<GenerationKind, KindFacts> = {
  image: {
    what: 'Image generation',
    noun: 'images',
    where: 'Settings › Models › Images',
    keys: 'sign in to Codex with a ChatGPT plan, or add an OpenAI or Gemini API key',
    use: 'image',
    limitMs: 120 * secondMs,
    defaultUsd: 0.25,
  },
  speech: {
    what: 'Speech generation',
    noun: 'speech',
    where: 'Settings › Models › Speech',
    keys: 'download the local voice, or add a Gemini API key or an ElevenLabs key',
    use: 'tts',
    limitMs: 120 * secondMs,
    defaultUsd: 0.15,
  },
  music: {
    what: 'Music generation',
    noun: 'music',
    where: 'Settings › Models › Music',
    keys: 'add a Gemini API key, an ElevenLabs key or a fal.ai key',
    use: 'music',
    limitMs: 180 * secondMs,
    defaultUsd: 0.5,
  },
  sound: {
    what: 'Sound effect generation',
    noun: 'sound effects',
    where: 'Settings › Models › Sound effects',
    keys: 'add an ElevenLabs key or a fal.ai key',
    use: 'sound',
    limitMs: 180 * secondMs,
    defaultUsd: 0.25,
  },
  video: {
    what: 'Video generation',
    noun: 'video',
    where: 'Settings › Models › Video',
    keys: 'add a Gemini API key or a fal.ai key',
    use: 'video',
    limitMs: 360 * secondMs,
    defaultUsd: 0.5,
  },
};
