import { mebibyte } from '../../../common/sizes.ts';
import { dayMs, minuteMs, secondMs } from '../../../common/time/durations.ts';

export const analyzerLimits = {
  keyframes: {
    waiting: 3,
    jobMs: 30 * secondMs,
    maxFrames: 12,
    defaultFrames: 6,
    minEdge: 64,
    maxEdge: 768,
    frameBytes: 1.5 * mebibyte,
    samples: 24,
    maxSide: 16_384,
  },
  audio: {
    waiting: 3,
    jobMs: 120 * secondMs,
    rate: 16_000,
    maxSpanMs: 20 * minuteMs,
    inputBytes: 512 * mebibyte,
    /** Of a format that is decoded whole: an hour takes over a gigabyte. */
    wholeMs: 60 * minuteMs,
    maxDurationMs: 30 * dayMs,
    marginMs: 5 * secondMs,
    metaMs: 10 * secondMs,
    chunkBytes: mebibyte / 4,
  },
  image: {
    waiting: 8,
    jobMs: 20 * secondMs,
    minPx: 16,
    maxPx: 1568,
    minBytes: 1024,
    maxBytes: 3_750_000,
    maxCovers: 50,
    fileBytes: 64 * mebibyte,
    pixels: 200_000_000,
    headBytes: 512 * 1024,
    /** What came out may still be larger than was asked for. */
    resultBytes: 16 * mebibyte,
    svgPx: 1024,
    quality: 0.85,
  },
  reportBytes: 64 * 1024,
};

export type MediaTask = 'keyframes' | 'audio' | 'image';
