/** The power of each frequency of a real signal of one length, whose prime factors should be small. */
export class Spectrum {
  readonly #cos: Float64Array;
  readonly #sin: Float64Array;
  readonly #real: Float64Array;
  readonly #imaginary: Float64Array;
  readonly #spare: Float64Array;

  constructor(private readonly size: number) {
    const angle = (at: number) => (2 * Math.PI * at) / size;
    this.#cos = Float64Array.from({ length: size }, (_, at) => Math.cos(angle(at)));
    this.#sin = Float64Array.from({ length: size }, (_, at) => -Math.sin(angle(at)));
    this.#real = new Float64Array(size);
    this.#imaginary = new Float64Array(size);
    this.#spare = new Float64Array(2 * size);
  }

  /** Writes the powers from frequency 0 to the highest one that `powers` has room for. */
  read(signal: ArrayLike<number>, powers: Float64Array): void {
    this.#transform(signal, 0, 1, 0, this.size);
    for (let at = 0; at < powers.length; at++) {
      powers[at] = (this.#real[at] ?? 0) ** 2 + (this.#imaginary[at] ?? 0) ** 2;
    }
  }

  /** Transforms every `stride`th sample from `start` on, into `size` places from `to` on. */
  #transform(signal: ArrayLike<number>, start: number, stride: number, to: number, size: number): void {
    if (size === 1) {
      this.#real[to] = signal[start] ?? 0;
      this.#imaginary[to] = 0;
      return;
    }
    const parts = leastFactor(size);
    const length = size / parts;
    for (let part = 0; part < parts; part++) {
      this.#transform(signal, start + part * stride, stride * parts, to + part * length, length);
    }
    const spare = this.#spare;
    for (let at = 0; at < size; at++) {
      let real = 0;
      let imaginary = 0;
      for (let part = 0, from = to + (at % length); part < parts; part++, from += length) {
        const turn = (part * at * stride) % this.size;
        const [cos, sin] = [this.#cos[turn] ?? 0, this.#sin[turn] ?? 0];
        const [x, y] = [this.#real[from] ?? 0, this.#imaginary[from] ?? 0];
        real += x * cos - y * sin;
        imaginary += x * sin + y * cos;
      }
      spare[2 * at] = real;
      spare[2 * at + 1] = imaginary;
    }
    for (let at = 0; at < size; at++) {
      this.#real[to + at] = spare[2 * at] ?? 0;
      this.#imaginary[to + at] = spare[2 * at + 1] ?? 0;
    }
  }
}

/** The weights that let a stretch of sound fade in and out. */
export function hannWindow(size: number): Float64Array {
  return Float64Array.from({ length: size }, (_, at) => 0.5 - 0.5 * Math.cos((2 * Math.PI * at) / size));
}

function leastFactor(size: number): number {
  let factor = 2;
  while (size % factor !== 0) factor++;
  return factor;
}
