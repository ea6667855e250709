import { pcm16Bytes } from '../../../../common/sound/pcm.ts';
import { wavHead } from '../../../../common/sound/wav.ts';

const bytesPerSample = 2;
/** So much sound at a time leaves the page's memory: the browser keeps large blobs on the disk. */
const partBytes = 1024 * 1024;

/** Sound as it comes from a microphone, with the places in it counted in samples. */
export class SampleTape {
  #parts: Blob[] = [];
  #fresh: Uint8Array<ArrayBuffer>[] = [];
  #freshBytes = 0;
  #bytes = 0;
  /** Known from the first sound on. */
  sampleRate = 0;

  get length(): number {
    return this.#bytes / bytesPerSample;
  }

  push(samples: Float32Array, sampleRate: number): void {
    this.sampleRate = sampleRate;
    const pcm = pcm16Bytes(samples);
    this.#fresh.push(pcm);
    this.#bytes += pcm.length;
    this.#freshBytes += pcm.length;
    if (this.#freshBytes >= partBytes) this.#settle();
  }

  /** What was recorded from this sample on, as a file. */
  wavFrom(start: number): Blob {
    this.#settle();
    const sound = new Blob(this.#parts).slice(Math.max(0, start) * bytesPerSample);
    return new Blob([wavHead(sound.size, this.sampleRate), sound], { type: 'audio/wav' });
  }

  #settle(): void {
    this.#parts.push(new Blob(this.#fresh));
    this.#fresh = [];
    this.#freshBytes = 0;
  }
}
