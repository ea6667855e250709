import { audioPortFormat } from '../../../common/calls/call-constants.ts';
import { secondMs } from '../../../common/time/durations.ts';

const { rate, frameBytes } = audioPortFormat;
const frameMs = (frameBytes / 2 / rate) * secondMs;
const mostFrames = (300 * secondMs) / frameMs;
export const silentFrame = new Uint8Array(frameBytes);
/** A moment in which this PC was too busy is made up for, a long one is not. */
const mostBehind = 25;

/** Cuts sound into frames of exactly 20 ms. What is left waits for more. */
export class PcmFramer {
  #rest: Uint8Array = new Uint8Array();

  push(pcm: Uint8Array): Uint8Array[] {
    const sound = Buffer.concat([this.#rest, pcm]);
    const frames: Uint8Array[] = [];
    let at = 0;
    for (; at + frameBytes <= sound.length; at += frameBytes) frames.push(sound.subarray(at, at + frameBytes));
    this.#rest = sound.subarray(at);
    return frames;
  }
}

/** Sound that comes faster than it is heard, such as a whole file, and is given on as it is heard. */
export class SoundQueue {
  #framer = new PcmFramer();
  #frames: Uint8Array[] = [];

  push(pcm: Uint8Array): void {
    this.#frames.push(...this.#framer.push(pcm));
    if (this.#frames.length > mostFrames) this.#frames = this.#frames.slice(-mostFrames);
  }

  next(): Uint8Array | undefined {
    return this.#frames.shift();
  }

  clear(): void {
    this.#frames = [];
    this.#framer = new PcmFramer();
  }
}

/** Calls `step` once for each frame's time, until the returned function is called. */
export function everyFrame(step: () => void): () => void {
  const startedAt = performance.now();
  let done = 0;
  const timer = setInterval(() => {
    const due = Math.floor((performance.now() - startedAt) / frameMs);
    for (done = Math.max(done, due - mostBehind); done < due; done++) step();
  }, frameMs).unref();
  return () => clearInterval(timer);
}
