// Runs beside the page, on the browser's audio thread. It is built as a script of its own, without imports.

const leastFrames = 128;
const mostFrames = 16_384;
const usualFrames = 512;

interface ProcessorOptions {
  processorOptions?: { blockFrames?: number };
}

declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new (options: ProcessorOptions) => unknown): void;

/** Hands the microphone's sound to the page in blocks of one size. */
class PcmTap extends AudioWorkletProcessor {
  readonly #frames: number;
  #block: Float32Array<ArrayBuffer>;
  #filled = 0;

  constructor({ processorOptions }: ProcessorOptions) {
    super();
    const wanted = Math.floor(processorOptions?.blockFrames ?? usualFrames);
    this.#frames = Math.min(mostFrames, Math.max(leastFrames, wanted));
    this.#block = new Float32Array(this.#frames);
  }

  process([input]: Float32Array[][]): boolean {
    const samples = input?.[0];
    for (let at = 0; samples && at < samples.length; ) {
      const part = samples.subarray(at, at + this.#frames - this.#filled);
      this.#block.set(part, this.#filled);
      this.#filled += part.length;
      at += part.length;
      if (this.#filled === this.#frames) this.#post();
    }
    return true;
  }

  #post(): void {
    this.port.postMessage(this.#block, [this.#block.buffer]);
    this.#block = new Float32Array(this.#frames);
    this.#filled = 0;
  }
}

registerProcessor('ostrel-pcm-tap', PcmTap);
