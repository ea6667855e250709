import type { Capture } from '../../../../common/sound/open-capture.ts';
import { Resampler } from '../../../../common/sound/resampler.ts';
import { openMicrophone } from '../sound/open-microphone.ts';

/** Marks sound that lacks its head, which a finished WAV file gets. */
export const pcmType = 'audio/l16';

/** The part of the browser's `MediaRecorder` that recordings use. */
export interface StreamRecorder {
  readonly mimeType: string;
  readonly state: string;
  onstart: (() => void) | null;
  ondataavailable: ((event: { data: Blob }) => void) | null;
  onstop: (() => void) | null;
  /** Hands over what there is each time that so many milliseconds have passed. */
  start(everyMs: number): void;
  stop(): void;
}

/** What a block still holds when the recording ends is lost. */
const blockMs = 32;

/** Records a microphone's stream as 16-bit PCM of 16 kHz, since not every transcriber reads the browser's formats. */
export class WavRecorder implements StreamRecorder {
  readonly mimeType = 'audio/wav';
  state: 'inactive' | 'recording' = 'inactive';
  onstart: (() => void) | null = null;
  ondataavailable: ((event: { data: Blob }) => void) | null = null;
  onstop: (() => void) | null = null;
  #capture?: Capture;
  #resampler?: Resampler;
  #blocks: Uint8Array<ArrayBuffer>[] = [];
  #deliveredAt = 0;

  constructor(private readonly stream: MediaStream) {}

  start(everyMs: number): void {
    if (this.state !== 'inactive') return;
    this.state = 'recording';
    this.#deliveredAt = performance.now();
    const onSamples = (samples: Float32Array, rate: number) => this.#take(samples, rate, everyMs);
    openMicrophone(this.stream, onSamples, { sampleRate: 16_000, blockMs }).then(
      (capture) => {
        if (this.state === 'inactive') return capture.close();
        this.#capture = capture;
        this.onstart?.();
      },
      (error) => {
        console.warn('[ostrel] recording failed', error);
        this.stop();
      },
    );
  }

  stop(): void {
    if (this.state === 'inactive') return;
    this.state = 'inactive';
    this.#capture?.close();
    this.#change(undefined);
    this.#deliver();
    this.onstop?.();
  }

  #take(samples: Float32Array, rate: number, everyMs: number): void {
    if (this.state === 'inactive') return;
    if (this.#resampler?.inputRate !== rate) this.#change(new Resampler(rate, 16_000, { lowPass: true }));
    if (this.#resampler) this.#blocks.push(this.#resampler.push(samples));
    if (performance.now() - this.#deliveredAt >= everyMs) this.#deliver();
  }

  #change(resampler: Resampler | undefined): void {
    if (this.#resampler) this.#blocks.push(this.#resampler.flush());
    this.#resampler = resampler;
  }

  #deliver(): void {
    this.#deliveredAt = performance.now();
    const data = new Blob(this.#blocks, { type: pcmType });
    this.#blocks = [];
    this.ondataavailable?.({ data });
  }
}
