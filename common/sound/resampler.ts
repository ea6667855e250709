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

const phases = 64;
const tapsPerStep = 16;

/** A windowed-sinc filter that keeps what the output's rate can hold, and reads the sound between its samples. */
class LowPass {
  /** Taps on each side. */
  readonly #width: number;
  readonly #taps: Float64Array[];
  #history: Float32Array;
  /** Of the next output sample, counted from the start of the history. */
  #position: number;

  constructor(private readonly step: number) {
    // To a higher rate there is nothing to take out.
    const scale = Math.max(1, step);
    this.#width = Math.ceil(tapsPerStep * scale);
    this.#taps = Array.from({ length: phases }, (_, phase) => tapsOf(phase / phases, this.#width, 0.45 / scale));
    this.#history = new Float32Array(this.#width);
    this.#position = this.#width;
  }

  push(block: Float32Array): Float32Array {
    const width = this.#width;
    const samples = new Float32Array(this.#history.length + block.length);
    samples.set(this.#history);
    samples.set(block, this.#history.length);
    const output = new Float32Array(Math.ceil(samples.length / this.step) + 1);
    let count = 0;
    for (; this.#position + width + 1 < samples.length; this.#position += this.step) {
      let start = Math.floor(this.#position);
      let phase = Math.round((this.#position - start) * phases);
      if (phase === phases) {
        start++;
        phase = 0;
      }
      const taps = this.#taps[phase] ?? [];
      let sum = 0;
      for (let tap = 0; tap <= 2 * width; tap++) sum += (samples[start - width + tap] ?? 0) * (taps[tap] ?? 0);
      output[count++] = sum;
    }
    const used = Math.max(0, Math.floor(this.#position) - width);
    this.#history = samples.slice(used);
    this.#position -= used;
    return output.subarray(0, count);
  }

  /** What its delay held back. */
  flush(): Float32Array {
    return this.push(new Float32Array(this.#width + 1));
  }
}

function tapsOf(shift: number, width: number, cutoff: number): Float64Array {
  const taps = Float64Array.from({ length: 2 * width + 1 }, (_, tap) => {
    const distance = tap - width - shift;
    const sinc = distance === 0 ? 2 * cutoff : Math.sin(2 * Math.PI * cutoff * distance) / (Math.PI * distance);
    const place = (distance + width + 1) / (2 * width + 2);
    return sinc * (0.42 - 0.5 * Math.cos(2 * Math.PI * place) + 0.08 * Math.cos(4 * Math.PI * place));
  });
  const sum = taps.reduce((total, tap) => total + tap, 0);
  return taps.map((tap) => tap / sum);
}
