const frameMs = 32;
const highPassHz = 100;

/** About how long a voice takes for a character, where nothing tells how far it is. */
export const msPerSpokenChar = 65;

/** A recording with less of it holds no voice. */
export const leastVoiceMs = 160;

/** Keeps the level of each whole frame, as it is and after two high-pass filters, which take out hum. */
export class VoiceMeter {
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
