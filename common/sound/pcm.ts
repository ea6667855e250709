import { minuteMs } from '../time/durations.ts';

/** Sound in memory: mono, each sample between −1 and 1. */
export interface Sound {
  samples: Float32Array;
  sampleRate: number;
}

export const audioLimits = { sampleRate: 16_000, maxMs: 20 * minuteMs } as const;

/** What is no number is silence. */
export function clampSample(sample: number): number {
  return sample > 1 ? 1 : sample < -1 ? -1 : sample || 0;
}

export function pcm16ToFloat(bytes: Uint8Array): Float32Array {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const samples = new Float32Array(Math.floor(bytes.length / 2));
  for (let at = 0; at < samples.length; at++) samples[at] = view.getInt16(2 * at, true) / 32768;
  return samples;
}

export function pcm16Bytes(samples: ArrayLike<number>): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(2 * samples.length);
  const view = new DataView(bytes.buffer);
  for (let at = 0; at < samples.length; at++) {
    const sample = clampSample(samples[at] ?? 0);
    view.setInt16(2 * at, Math.round(sample * (sample < 0 ? 32768 : 32767)), true);
  }
  return bytes;
}

/** Raw PCM has no header: its content type tells the rate. */
export function pcmRate(mime: string): number {
  return Number(/(?:^|;)\s*rate=(\d{4,6})(?!\d)/i.exec(mime)?.[1]) || audioLimits.sampleRate;
}
