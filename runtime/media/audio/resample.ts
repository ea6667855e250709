import type { Sound } from '../../../common/sound/pcm.ts';
import { nextRound } from '../../../machine/next-round.ts';

const zeroCrossings = 8;
const stepsPerSample = 512;

/** Holds the event loop: for a stored recording, take `decodeRecording`. */
export function resample(samples: Float32Array, givenRate: number, wantedRate: number): Float32Array {
  if (givenRate === wantedRate || samples.length === 0) return samples;
  const resampler = new Resampler(samples.length, givenRate, wantedRate);
  return resampler.stretch(samples, 0, 0, resampler.outputLength);
}

/** A windowed-sinc filter that makes its output in stretches, so that the whole input need never be in memory. */
export class Resampler {
  readonly outputLength: number;
  readonly #ratio: number;
  readonly #halfWidth: number;
  readonly #filter: Float32Array;

  constructor(
    private readonly inputLength: number,
    givenRate: number,
    wantedRate: number,
  ) {
    this.#ratio = wantedRate / givenRate;
    this.outputLength = inputLength && Math.max(1, Math.round(inputLength * this.#ratio));
    const cutoff = Math.min(1, this.#ratio) * 0.97;
    this.#halfWidth = Math.ceil(zeroCrossings / cutoff);
    this.#filter = Float32Array.from({ length: this.#halfWidth * stepsPerSample + 1 }, (_, step) => {
      const angle = (Math.PI * step) / stepsPerSample;
      const sinc = step === 0 ? 1 : Math.sin(cutoff * angle) / (cutoff * angle);
      return sinc * (0.5 + 0.5 * Math.cos(angle / this.#halfWidth));
    });
  }

  /** The part of the input that the output from `start` up to `end` rests on. */
  inputFor(start: number, end: number): [start: number, end: number] {
    if (this.#ratio === 1) return [start, end];
    return [this.#firstInput(start / this.#ratio), this.#lastInput((end - 1) / this.#ratio) + 1];
  }

  /** The output from `start` up to `end`, of an `input` that begins at `inputStart`. */
  stretch(input: Float32Array, inputStart: number, start: number, end: number): Float32Array {
    if (this.#ratio === 1) return input;
    const filter = this.#filter;
    const output = new Float32Array(end - start);
    for (let at = start; at < end; at++) {
      const position = at / this.#ratio;
      let sum = 0;
      let weights = 0;
      for (let from = this.#firstInput(position), last = this.#lastInput(position); from <= last; from++) {
        const weight = filter[(Math.abs(position - from) * stepsPerSample + 0.5) | 0] ?? 0;
        sum += weight * (input[from - inputStart] ?? 0);
        weights += weight;
      }
      output[at - start] = weights === 0 ? 0 : sum / weights;
    }
    return output;
  }

  #firstInput(position: number): number {
    return Math.max(0, Math.floor(position) - this.#halfWidth + 1);
  }

  #lastInput(position: number): number {
    return Math.min(this.inputLength - 1, Math.floor(position) + this.#halfWidth);
  }
}

/** Like `resample`, but other work gets a turn after each second of sound. */
export async function resampleInTurns({ samples, sampleRate }: Sound, wantedRate: number): Promise<Float32Array> {
  if (sampleRate === wantedRate) return samples;
  const resampler = new Resampler(samples.length, sampleRate, wantedRate);
  const output = new Float32Array(resampler.outputLength);
  for (let start = 0; start < output.length; start += wantedRate) {
    output.set(resampler.stretch(samples, 0, start, Math.min(output.length, start + wantedRate)), start);
    await nextRound();
  }
  return output;
}
