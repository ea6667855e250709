import { mebibyte } from '../sizes.ts';
import { minuteMs, secondMs } from '../time/durations.ts';

/** The runtime decides by these which video needs a light copy, and the desktop app makes it. Bitrates are bits per second. */
export const videoPreviewLimits = {
  shortEdge: 720,
  /** For 1280 × 720. */
  targetBitrate: 2_500_000,
  minBitrate: 800_000,
  maxBitrate: 3_000_000,
  maxFps: 30,
  maxDurationMs: 15 * minuteMs,
  minBytes: 6 * mebibyte,
  heavyBitrate: 4_000_000,
  chunkBytes: mebibyte,
  jobMs: 40 * minuteMs,
  stallMs: 90 * secondMs,
  waiting: 4,
  maxOutputBytes: 512 * mebibyte,
};
