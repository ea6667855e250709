import { LowPass } from './low-pass.ts';
import { audioLimits, clampSample } from './pcm.ts';

/** Turns a microphone's blocks into 16-bit PCM of another rate, as they come. */
export class Resampler {
  /** How many samples of the input make one of the output. */
  readonly #step: number;
  readonly #filter?: LowPass;
  #phase = 0;

  /** Without `lowPass`, sounds that the new rate cannot hold turn into others. */
  constructor(
    readonly inputRate: number,
    outputRate: number = audioLimits.sampleRate,
    { lowPass = false } = {},
  ) {
    this.#step = inputRate / outputRate;
    if (lowPass && this.#step !== 1) this.#filter = new LowPass(this.#step);
  }

  push(samples: Float32Array): Uint8Array<ArrayBuffer> {
    return encode(this.#filter ? this.#filter.push(samples) : this.#pick(samples));
  }

  /** The sound that the filter still holds. */
  flush(): Uint8Array<ArrayBuffer> {
    return encode(this.#filter?.flush() ?? []);
  }

  #pick(samples: Float32Array): number[] {
    const picked: number[] = [];
    for (; this.#phase < samples.length; this.#phase += this.#step) {
      picked.push(samples[Math.floor(this.#phase)] ?? 0);
    }
    this.#phase -= samples.length;
    return picked;
  }
}

/** Loudest and quietest are equally far from 0, so that silence stays where it is. */
function encode(samples: ArrayLike<number>): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(2 * samples.length);
  const view = new DataView(bytes.buffer);
  for (let at = 0; at < samples.length; at++) {
    view.setInt16(2 * at, Math.round(clampSample(samples[at] ?? 0) * 32767), true);
  }
  return bytes;
}
