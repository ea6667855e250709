import { attempt } from '../../../common/attempt.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { mixDown, wavLayout } from './read-wav.ts';

const frameMs = 32;
const leastVoiceMs = 160;
const highPassHz = 100;
const samplesPerRound = 2 ** 18;

/** How many milliseconds stand out from the recording's own noise. */
export function speechMs(samples: Float32Array, sampleRate: number): number {
  const meter = new VoiceMeter(sampleRate);
  meter.add(samples);
  return meter.voicedMs();
}

/** No answer for bytes that cannot be read as WAV. Lets other work run meanwhile. */
export async function hasVoice(wav: Uint8Array): Promise<boolean | undefined> {
  const layout = attempt(() => wavLayout(wav));
  if (!layout) return undefined;
  const meter = new VoiceMeter(layout.sampleRate);
  const step = Math.ceil(samplesPerRound / layout.channels);
  for (let frame = 0; frame < layout.frames; frame += step) {
    const bytes = wav.subarray(layout.dataStart + frame * layout.channels * layout.sampleBytes);
    meter.add(mixDown(bytes, layout, Math.min(step, layout.frames - frame)));
    await nextRound();
  }
  return meter.voicedMs() >= leastVoiceMs;
}

/** Keeps the level of each whole frame, as it is and after two high-pass filters, which take out hum. */
class VoiceMeter {
  readonly #frameLength: number;
  readonly #alpha: number;
  readonly #rawLevels: number[] = [];
  readonly #filteredLevels: number[] = [];
  #state?: { input: number; once: number; twice: number; rawSum: number; filteredSum: number; count: number };

  constructor(private readonly sampleRate: number) {
    this.#frameLength = Math.max(1, Math.round((sampleRate * frameMs) / 1000));
    const rc = 1 / (2 * Math.PI * highPassHz);
    this.#alpha = rc / (rc + 1 / sampleRate);
  }

  add(samples: Float32Array): void {
    this.#state ??= { input: samples[0] ?? 0, once: 0, twice: 0, rawSum: 0, filteredSum: 0, count: 0 };
    const state = this.#state;
    for (const sample of samples) {
      // The tiny term keeps a fading filter out of the subnormal numbers, which are very slow.
      const once = this.#alpha * (state.once + sample - state.input) + 1e-20;
      state.twice = this.#alpha * (state.twice + once - state.once) + 1e-20;
      state.once = once;
      state.input = sample;
      state.rawSum += sample * sample;
      state.filteredSum += state.twice * state.twice;
      if (++state.count < this.#frameLength) continue;
      this.#rawLevels.push(Math.sqrt(state.rawSum / state.count));
      this.#filteredLevels.push(Math.sqrt(state.filteredSum / state.count));
      state.rawSum = state.filteredSum = state.count = 0;
    }
  }

  voicedMs(): number {
    const levels = this.#filteredLevels;
    const noiseFloor = Float64Array.from(levels).sort()[Math.floor((levels.length - 1) * 0.2)] ?? 0;
    const threshold = Math.max(0.004, noiseFloor * 1.8);
    const voiced = levels.filter((level, frame) => level >= threshold || (this.#rawLevels[frame] ?? 0) >= 0.05);
    return (voiced.length * this.#frameLength * 1000) / this.sampleRate;
  }
}
