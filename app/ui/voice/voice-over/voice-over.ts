import { signal } from '@preact/signals';
import { secondMs } from '../../../../common/time/durations.ts';
import { listen, together } from '../../controls/listen.ts';
import { captureErrorText } from '../devices/capture-error-text.ts';
import { openRecordingStream, stopTracks } from '../devices/open-recording-stream.ts';
import { openMicrophone } from '../sound/open-microphone.ts';
import { SampleTape } from './sample-tape.ts';

export interface VoiceTake {
  blob: Blob;
  url: string;
  seconds: number;
}

interface VoiceOverState {
  phase: 'idle' | 'preparing' | 'ready' | 'countdown' | 'recording' | 'recorded' | 'error';
  error?: string;
  /** Of the countdown. */
  count?: number;
  /** The open microphone. */
  stream?: MediaStream;
  take?: VoiceTake;
}

const countdown = [3, 2, 1];
const blockMs = 20;
/** The last word may outlast the video. */
const afterEndMs = 700;
const leastSeconds = 0.4;

/** Records a voice to a silent video, from the video's first frame on. */
export class VoiceOver {
  readonly state = signal<VoiceOverState>({ phase: 'idle' });
  /** Where the video is, in seconds. */
  readonly time = signal(0);
  video: HTMLVideoElement | null = null;
  /** Grows whenever what is under way is given up. */
  #attempt = 0;
  #release: () => void = () => {};
  #finish: () => void = () => {};

  async prepare(deviceId?: string): Promise<void> {
    this.#stop();
    this.#set({ phase: 'preparing' });
    await this.#try(async (isCurrent) => {
      const stream = await openRecordingStream('audio', { deviceId });
      if (!isCurrent()) return stopTracks(stream);
      const unwatch = together(
        ...stream.getTracks().map((track) => listen(track, 'ended', () => this.#microphoneLost())),
      );
      this.#release = () => {
        unwatch();
        stopTracks(stream);
      };
      this.#set({ phase: 'ready', stream });
    });
  }

  async record(maxSeconds?: number): Promise<void> {
    const { video } = this;
    const { phase, stream } = this.state.peek();
    if (phase !== 'ready' || !stream || !video) return;
    this.#set({ phase: 'countdown', stream });
    await this.#try(async (isCurrent) => {
      const tape = new SampleTape();
      const microphone = await openMicrophone((samples, rate) => tape.push(samples, rate), { stream, blockMs });
      if (!isCurrent()) return microphone.close();
      this.#release = together(this.#release, () => microphone.close());
      rewind(video);
      for (const count of countdown) {
        this.#set({ phase: 'countdown', stream, count });
        await wait(secondMs);
        if (!isCurrent()) return;
      }
      await video.play();
      if (!isCurrent()) return;
      // It has been playing for a moment.
      const start = tape.length - Math.round(video.currentTime * tape.sampleRate);
      this.#finish = () => this.#end(tape, start);
      this.#release = together(this.#release, this.#watchVideo(video, isCurrent, maxSeconds));
      this.#set({ phase: 'recording', stream });
    });
  }

  /** Ends the recording, and keeps it as the take. */
  finish(): void {
    if (this.state.peek().phase === 'recording') this.#finish();
  }

  /** Gives everything up, the take too. */
  reset(): void {
    this.#stop();
    this.time.value = 0;
    if (this.video) rewind(this.video);
    this.#set({ phase: 'idle' });
  }

  async playTogether(voice: HTMLAudioElement | null): Promise<void> {
    const { video } = this;
    if (!video || !voice) return;
    rewind(video);
    voice.currentTime = 0;
    await Promise.all([video.play(), voice.play()]);
  }

  /** The view is gone. */
  close(): void {
    this.#stop();
    this.#set({ phase: 'idle' });
  }

  /** A failure ends the attempt that it belongs to. */
  async #try(action: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    const attempt = ++this.#attempt;
    const isCurrent = () => attempt === this.#attempt;
    try {
      await action(isCurrent);
    } catch (error) {
      if (isCurrent()) this.#fail(captureErrorText(error));
    }
  }

  #watchVideo(video: HTMLVideoElement, isCurrent: () => boolean, maxSeconds = 0): () => void {
    const finish = () => isCurrent() && this.finish();
    const limit = maxSeconds > 0 ? setTimeout(finish, maxSeconds * secondMs) : undefined;
    const unlisten = listen(video, 'ended', () => setTimeout(finish, afterEndMs));
    const follow = () => {
      this.time.value = video.currentTime;
      frame = requestAnimationFrame(follow);
    };
    let frame = requestAnimationFrame(follow);
    return () => {
      unlisten();
      clearTimeout(limit);
      cancelAnimationFrame(frame);
    };
  }

  #microphoneLost(): void {
    if (this.state.peek().phase === 'recording') this.finish();
    else this.#fail(captureErrorText(new DOMException('', 'NotFoundError')));
  }

  #end(tape: SampleTape, start: number): void {
    this.#stop();
    const seconds = (tape.length - start) / tape.sampleRate;
    // Without any sound it is no number.
    if (!(seconds >= leastSeconds)) {
      this.#fail('Nothing was recorded.');
      return;
    }
    const blob = tape.wavFrom(start);
    if (this.video) rewind(this.video);
    this.#set({ phase: 'recorded', take: { blob, url: URL.createObjectURL(blob), seconds } });
  }

  #fail(error: string): void {
    this.#stop();
    this.#set({ phase: 'error', error });
  }

  #stop(): void {
    this.#attempt++;
    this.#release();
    this.#release = () => {};
    this.video?.pause();
  }

  #set(state: VoiceOverState): void {
    const { take } = this.state.peek();
    if (take && take !== state.take) URL.revokeObjectURL(take.url);
    this.state.value = state;
  }
}

function rewind(video: HTMLVideoElement): void {
  video.muted = true;
  video.currentTime = 0;
}

function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
