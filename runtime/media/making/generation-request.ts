import { throwBadRequest } from '../../../common/errors.ts';
import type { GenerationKind } from './generation-kinds.ts';

/** Only the fields of the kind are set. */
export interface GenerationRequest {
  /** The description; empty for speech. */
  prompt: string;
  /** The words to speak. */
  text?: string;
  voice?: string;
  language?: string;
  format?: 'mp3' | 'wav' | 'opus';
  /** "1024x1536", or "auto". */
  size?: string;
  quality?: 'low' | 'medium' | 'high' | 'auto';
  lyrics?: string;
  durationS?: number;
  instrumental?: boolean;
  loop?: boolean;
  aspect?: string;
  resolution?: string;
  imageFileId?: string;
  /** What a video starts from. */
  image?: { bytes: Buffer; mime: string };
}

export interface GeneratedMedia {
  bytes: Buffer;
  mime: string;
  extension: string;
  durationMs?: number;
  meta?: { model?: string; voice?: string; revisedPrompt?: string; lyrics?: string; jobId?: string };
}

/**
 * In characters. What the tools say, and how long the local voice may take, follow from here. Some coding agents end a call
 * after their `longestCallMs`.
 */
export const requestLimits = { text: 4096, prompt: 4000, lyrics: 3000 };

/** In seconds. */
export const durationRanges = { music: [5, 300], sound: [0.5, 30], video: [2, 20] } as const;

export function spokenText({ text, prompt }: GenerationRequest): string {
  return text || prompt;
}

/** Empty for instrumental music. */
export function sungLyrics({ lyrics = '', instrumental }: GenerationRequest): string {
  return instrumental ? '' : lyrics.trim();
}

export function pixelSize({ size = '' }: GenerationRequest): { width: number; height: number } | undefined {
  const [width, height] = /^(\d{2,5})x(\d{2,5})$/.exec(size)?.slice(1).map(Number) ?? [];
  return width && height ? { width, height } : undefined;
}

/** Gives the request with its words trimmed. */
export function checkGenerationRequest(kind: GenerationKind, given: GenerationRequest): GenerationRequest {
  const request = { ...given, prompt: given.prompt.trim(), text: given.text?.trim() };
  const { prompt, lyrics = '', durationS } = request;
  if (kind === 'speech') {
    const { length } = spokenText(request);
    if (length === 0) throwBadRequest('Write the text to speak.');
    if (length > requestLimits.text)
      throwBadRequest(`Speech is limited to ${requestLimits.text} characters per call; split the text.`);
    return request;
  }
  if (!prompt) throwBadRequest(`Describe the ${kind} to create.`);
  if (prompt.length > requestLimits.prompt)
    throwBadRequest(`Keep the description under ${requestLimits.prompt} characters.`);
  if (lyrics.length > requestLimits.lyrics)
    throwBadRequest(`Keep the lyrics under ${requestLimits.lyrics} characters.`);
  if (kind === 'image' || durationS === undefined) return request;
  const [min, max] = durationRanges[kind];
  if (durationS >= min && durationS <= max) return request;
  return throwBadRequest(`The ${kind === 'sound' ? 'sound effect' : kind} lasts ${min}–${max} seconds.`);
}
