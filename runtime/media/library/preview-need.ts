import type { MediaEntry } from '../../../common/records/media-entry.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';

/** The desktop's preview maker works within the same limits. Bitrates are bits per second. */
const videoPreviewLimits = {
  shortEdge: 720,
  targetBitrate: 2_500_000,
  minBitrate: 800_000,
  maxBitrate: 3_000_000,
  maxFps: 30,
  maxSourceMs: 15 * minuteMs,
  minSourceBytes: 6 * mebibyte,
  heavyBitrate: 4_000_000,
  chunkBytes: mebibyte,
  jobMs: 40 * minuteMs,
  stallMs: 90 * secondMs,
  maxWaiting: 4,
  maxOutputBytes: 512 * mebibyte,
};

type VideoFacts = Pick<MediaEntry, 'size' | 'width' | 'height' | 'durationMs'>;

/** "small", "long" and "light" say why a video gets no preview. */
export function previewNeed({ size, width = 0, height = 0, durationMs = 0 }: VideoFacts) {
  const { minSourceBytes, maxSourceMs, heavyBitrate, shortEdge, targetBitrate } = videoPreviewLimits;
  if (size < minSourceBytes) return 'small';
  if (durationMs <= 0) return 'unknown';
  if (durationMs > maxSourceMs) return 'long';
  const bitrate = (size * 8) / (durationMs / secondMs);
  const isHeavy = bitrate > heavyBitrate || (Math.min(width, height) > shortEdge && bitrate > 1.3 * targetBitrate);
  return isHeavy ? 'needed' : 'light';
}

export function previewFileName(name: string, mime: string): string {
  const stem = name.replace(/\.[a-z\d]{1,5}$/i, '').replace(/[^\p{L}\p{N} ._-]/gu, '_');
  return `${firstChars(stem.trim(), 80) || 'video'}-preview.${mime === 'video/webm' ? 'webm' : 'mp4'}`;
}
