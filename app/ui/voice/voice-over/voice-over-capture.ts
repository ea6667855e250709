import { signal } from '@preact/signals';
import { pcm16Bytes } from '../../../../common/sound/pcm.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { listen, together } from '../../controls/listen.ts';
import { pcmType, type StreamRecorder } from '../recordings/wav-recorder.ts';
import { openMicrophone } from '../sound/open-microphone.ts';

const countdown = [3, 2, 1];
const blockMs = 20;
const bytesPerSample = 2;
/** The last word may outlast the video. */
const afterEndMs = 700;
const leastSeconds = 0.4;

/** Plays a video silently after a countdown, and records the voice from the video's first frame on. */
export class VoiceOverCapture implements StreamRecorder {
  readonly mimeType = 'audio/wav';
  state: 'inactive' | 'recording' = 'inactive';
  onstart: (() => void) | null = null;
  ondataavailable: ((event: { data: Blob }) => void) | null = null;
  onstop: (() => void) | null = null;
  /** What is left of the countdown. */
  readonly count = signal<number | undefined>(undefined);
  /** Nothing is recorded while the link is too slow for the video. */
  readonly waiting = signal(false);
  /** What was not handed over yet. */
  #sound: BlobPart[] = [];
  #bytes = 0;
  #handedOver = 0;
  #sampleRate = 0;
  /** So much is handed over at a time; nothing before the video plays. */
  #portionMs = Infinity;
  /** The video's second at which it waits for its start, or for a slow link. */
  #stoodAt?: number = 0;
  #release: () => void = () => {};

  constructor(
    private readonly stream: MediaStream,
    private readonly video: HTMLVideoElement,
    private readonly maxSeconds = Infinity,
  ) {}

  start(everyMs: number): void {
    this.state = 'recording';
    this.#run(everyMs).catch((error) => {
      console.warn('[ostrel] voice-over failed', error);
      this.stop();
    });
  }

  stop(): void {
    if (this.state === 'inactive') return;
    this.state = 'inactive';
    this.count.value = undefined;
    this.waiting.value = false;
    this.#release();
    this.video.pause();
    rewind(this.video);
    if (this.#handedOver > 0 || (this.#portionMs < Infinity && this.#seconds >= leastSeconds)) this.#deliver();
    this.onstop?.();
  }

  async #run(everyMs: number): Promise<void> {
    const { video } = this;
    const { close } = await openMicrophone(this.stream, (samples, rate) => this.#take(samples, rate), { blockMs });
    this.#release = close;
    rewind(video);
    for (const count of countdown) {
      if (this.#isOver()) return close();
      this.count.value = count;
      await new Promise((resolve) => setTimeout(resolve, secondMs));
    }
    if (this.#isOver()) return;
    await video.play();
    if (this.#isOver()) return video.pause();
    this.count.value = undefined;
    this.#playOn();
    this.#portionMs = everyMs;
    const standStill = () => (this.#stoodAt ??= video.currentTime);
    this.#release = together(
      close,
      listen(video, 'waiting', () => {
        standStill();
        this.waiting.value = true;
      }),
      listen(video, 'pause', standStill),
      listen(video, 'playing', () => this.#playOn()),
      listen(video, 'ended', () => setTimeout(() => this.stop(), afterEndMs)),
    );
    this.onstart?.();
  }

  #isOver(): boolean {
    return this.state === 'inactive';
  }

  #take(samples: Float32Array, sampleRate: number): void {
    const pcm = pcm16Bytes(samples);
    this.#sampleRate = sampleRate;
    this.#sound.push(pcm);
    this.#bytes += pcm.length;
    if (this.#stoodAt !== undefined && !this.video.ended) return;
    if (this.#seconds * secondMs >= this.#portionMs) this.#deliver();
    if (this.#handedOver + this.#bytes >= this.#bytesOf(this.maxSeconds)) this.stop();
  }

  get #seconds(): number {
    return this.#bytes / bytesPerSample / (this.#sampleRate || Infinity);
  }

  /**
   * Drops the sound of the time in which the video stood still, so that the take stays in step with it. By the time that
   * the page hears of it, the video has been playing for a moment.
   */
  #playOn(): void {
    this.waiting.value = false;
    if (this.#stoodAt === undefined) return;
    const before = Math.max(0, this.#bytesOf(this.#stoodAt) - this.#handedOver);
    const since = this.#bytesOf(this.video.currentTime - this.#stoodAt);
    const sound = new Blob(this.#sound);
    const kept = new Blob([sound.slice(0, before), sound.slice(Math.max(before, sound.size - since))]);
    this.#sound = [kept];
    this.#bytes = kept.size;
    this.#stoodAt = undefined;
  }

  #bytesOf(seconds: number): number {
    return Math.round(seconds * this.#sampleRate) * bytesPerSample;
  }

  #deliver(): void {
    const data = new Blob(this.#sound, { type: `${pcmType};rate=${this.#sampleRate}` });
    this.#handedOver += this.#bytes;
    this.#sound = [];
    this.#bytes = 0;
    this.ondataavailable?.({ data });
  }
}

export function rewind(video: HTMLVideoElement): void {
  video.muted = true;
  video.currentTime = 0;
}
