import { audioPortFormat } from '../../../common/calls/call-constants.ts';
import { secondMs } from '../../../common/time/durations.ts';

const { rate, frameBytes } = audioPortFormat;
const frameMs = (frameBytes / 2 / rate) * secondMs;
const mostFrames = (300 * secondMs) / frameMs;
export const silentFrame = new Uint8Array(frameBytes);
/** A moment in which this PC was too busy is made up for, a long one is not. */
const mostBehind = 25;

/** Sound that comes faster than it is heard, such as a whole file, and is given on as it is heard: in frames of 20 ms. */
export class SoundQueue {
  #frames: Uint8Array[] = [];
  /** It waits for more. */
  #rest: Uint8Array = new Uint8Array();

  push(pcm: Uint8Array): void {
    const sound = Buffer.concat([this.#rest, pcm]);
    let at = 0;
    for (; at + frameBytes <= sound.length; at += frameBytes) this.#frames.push(sound.subarray(at, at + frameBytes));
    this.#rest = sound.subarray(at);
    if (this.#frames.length > mostFrames) this.#frames = this.#frames.slice(-mostFrames);
  }

  next(): Uint8Array | undefined {
    return this.#frames.shift();
  }

  clear(): void {
    this.#frames = [];
    this.#rest = new Uint8Array();
  }
}

/** Calls `step` once for each frame's time, until the returned function is called. */
export function everyFrame(step: () => void): () => void {
  const startedAt = performance.now();
  let done = 0;
  let isOver = false;
  const catchUp = () => {
    const due = Math.floor((performance.now() - startedAt) / frameMs);
    for (done = Math.max(done, due - mostBehind); done < due && !isOver; done++) step();
  };
  // What came in while this PC was busy is read first, or silence would stand in the middle of a word.
  const timer = setInterval(() => setImmediate(catchUp), frameMs).unref();
  return () => {
    isOver = true;
    clearInterval(timer);
  };
}
