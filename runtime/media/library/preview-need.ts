import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';
import type { MediaEntry } from '../../../common/records/media-entry.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';

type VideoFacts = Pick<MediaEntry, 'size' | 'width' | 'height' | 'durationMs'>;

/** "small", "long" and "light" say why a video gets no preview. */
export function previewNeed({ size, width = 0, height = 0, durationMs = 0 }: VideoFacts) {
  const { minBytes, maxDurationMs, heavyBitrate, shortEdge, targetBitrate } = videoPreviewLimits;
  if (size < minBytes) return 'small';
  if (durationMs <= 0) return 'unknown';
  if (durationMs > maxDurationMs) return 'long';
  const bitrate = (size * 8) / (durationMs / secondMs);
  const isHeavy = bitrate > heavyBitrate || (Math.min(width, height) > shortEdge && bitrate > 1.3 * targetBitrate);
  return isHeavy ? 'needed' : 'light';
}

export function previewFileName(name: string, mime: string): string {
  const stem = name.replace(/\.[a-z\d]{1,5}$/i, '').replace(/[^\p{L}\p{N} ._-]/gu, '_');
  return `${firstChars(stem.trim(), 80) || 'video'}-preview.${mime === 'video/webm' ? 'webm' : 'mp4'}`;
}
