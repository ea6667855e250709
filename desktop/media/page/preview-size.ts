import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';

interface Size {
  width: number;
  height: number;
}

const targetPixels = 1280 * 720;

/** Encoders take even sides only. */
export function previewSize({ width, height }: Size, shortEdge: number): Size {
  const scale = Math.min(1, shortEdge / Math.min(width, height));
  const even = (side: number) => Math.max(2, 2 * Math.round((side * scale) / 2));
  return { width: even(width), height: even(height) };
}

export function previewBitrate({ width, height }: Size): number {
  const { targetBitrate, minBitrate, maxBitrate } = videoPreviewLimits;
  const wanted = (targetBitrate * width * height) / targetPixels;
  return Math.round(Math.min(maxBitrate, Math.max(minBitrate, wanted)));
}
