import { signal } from '@preact/signals';
import { clamp } from '../../../../common/clamp.ts';
import { uploadLimits } from '../../../../common/methods/files.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { pcmRate } from '../../../../common/sound/pcm.ts';
import { wavHead } from '../../../../common/sound/wav.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { KeptTake } from '../../data/storage/take-store.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { armMedia } from '../devices/arm-media.ts';
import { captureErrorText } from '../devices/capture-error-text.ts';
import { type DeviceChoice, DeviceChooser } from '../devices/device-chooser.ts';
import { openRecordingStream, stopTracks } from '../devices/open-recording-stream.ts';
import type { CameraFacing, RecordingKind } from '../devices/recording-kind.ts';
import { finishWebm } from './finish-webm.ts';
import { setOpen, setRunning } from './open-recordings.ts';
import { holdRecording } from './tell-of-recordings.ts';
import { pcmType, type StreamRecorder, WavRecorder } from './wav-recorder.ts';

const tickMs = 500;
const deliveryMs = secondMs;
/** A timer with more fires at once. */
const longestTimerMs = 2 ** 31 - 1;
/** What may still come after the limit was noticed. */
const spareBytes = 4 * mebibyte;

export interface Take {
  blob: Blob;
  /** For a player in this page, while the take is held. */
  url: string;
  mime: string;
  seconds: number;
  /** What the store has of it: to be dropped once the take is sent. */
  kept: KeptTake;
}

export interface RecordingView {
  state: 'idle' | 'preparing' | 'ready' | 'recording' | 'recorded' | 'error';
  error?: string;
  /** For a preview. */
  stream?: MediaStream;
  /** In seconds. */
  elapsed: number;
  /** The recorder gets sound or pictures. */
  started: boolean;
  take?: Take;
  /** The side that the camera looks to, where it says so. */
  facing?: string;
  /** None for a screen. */
  devices?: DeviceChoice;
  /** One of an earlier visit that was never sent. */
  resumable?: { mime: string; seconds: number };
}

export interface RecordingOptions {
  camera?: CameraFacing;
  /** It stops by itself at either limit. */
  maxSeconds?: number;
  maxBytes?: number;
  /** Without one, a recording ends with its widget. */
  draftKey?: string;
  /** In place of the usual one. */
  makeRecorder?(stream: MediaStream): StreamRecorder;
}

/** One widget's recorder, from the open device to the take that is sent. No device stays open when it has no use. */
export class Recording {
  readonly view = signal<RecordingView>({ state: 'idle', elapsed: 0, started: false });
  readonly #chooser?: DeviceChooser;
  #kept?: KeptTake;
  #recorder?: MediaRecorder | StreamRecorder;
  /** Grows with whatever makes an answer that is still awaited worthless. */
  #turn = 0;
  #closed = false;
  #ticking?: ReturnType<typeof setInterval>;
  #limit?: ReturnType<typeof setTimeout>;
  #release?: () => void;

  constructor(
    readonly kind: RecordingKind,
    private readonly options: RecordingOptions = {},
  ) {
    if (kind === 'screen') return;
    this.#chooser = new DeviceChooser(kind, {
      mediaDevices: navigator.mediaDevices,
      arm: armMedia,
      onChange: (devices, switched) => {
        this.#set({ devices });
        if (switched) this.#prepareAgain();
      },
    });
  }

  /** Looks for a take of an earlier visit, which is offered while nothing else has been begun. */
  async findUnsent(): Promise<void> {
    const { draftKey } = this.options;
    const kept = draftKey === undefined ? undefined : await KeptTake.find(draftKey);
    if (kept) this.offer(kept);
  }

  offer(kept: KeptTake): void {
    if (this.#closed || this.#kept || this.view.peek().state !== 'idle') {
      kept.leave();
      return;
    }
    this.#kept = kept;
    this.#set({ resumable: { mime: kept.mime, seconds: kept.seconds } });
  }

  readonly prepare = async (): Promise<void> => {
    if (this.#closed) return;
    const turn = this.#closeStream();
    this.#set({ state: 'preparing', error: undefined });
    try {
      const { camera } = this.options;
      const stream = await openRecordingStream(this.kind, { camera, deviceId: this.#chooser?.wanted });
      if (turn !== this.#turn) return stopTracks(stream);
      const [track] = this.kind === 'audio' ? stream.getAudioTracks() : stream.getVideoTracks();
      const { facingMode, deviceId } = track?.getSettings() ?? {};
      for (const each of this.kind === 'screen' ? stream.getVideoTracks() : stream.getTracks()) {
        each.onended = () => this.#deviceLost(stream);
      }
      setOpen(this, true);
      this.#set({ state: 'ready', stream, facing: facingMode });
      await this.#chooser?.refresh(deviceId);
    } catch (error) {
      if (turn === this.#turn) this.#fail(captureErrorText(error));
    }
  };

  readonly start = (): void => {
    const { state, stream } = this.view.peek();
    if (state !== 'ready' || !stream) return;
    try {
      const { maxSeconds, draftKey } = this.options;
      const recorder =
        this.options.makeRecorder?.(stream) ?? makeRecorder(this.kind, stream, this.#maxBytes, maxSeconds);
      void this.#kept?.leave();
      this.#kept = KeptTake.begin(draftKey, recorder.mimeType || 'video/webm');
      this.#recorder = recorder;
      this.#chooser?.pause();
      this.#follow(recorder, this.#kept);
      recorder.start(deliveryMs);
      setRunning(recorder, true);
      this.#set({ state: 'recording', elapsed: 0, started: false, resumable: undefined });
    } catch (error) {
      if (this.#recorder) {
        this.#ended(this.#recorder);
        this.#dropKept();
      }
      this.#fail(captureErrorText(error));
    }
  };

  /** The device closes at once; the take follows. */
  readonly stop = (): void => {
    if (this.#recorder?.state === 'recording') this.#recorder.stop();
    stopTracks(this.view.peek().stream);
  };

  /** The person ends it from elsewhere. */
  end(): void {
    if (this.#recorder) this.stop();
    else this.reset();
  }

  readonly retake = async (): Promise<void> => {
    this.#dropTake();
    await this.prepare();
  };

  /** A recording that the person made elsewhere. */
  readonly takeFile = async (file: File): Promise<void> => {
    this.#dropTake();
    const turn = this.#closeStream();
    const kept = KeptTake.begin(
      isPcWindow ? undefined : this.options.draftKey,
      file.type || 'application/octet-stream',
    );
    kept.add(file, await mediaSeconds(file));
    if (turn !== this.#turn) return kept.leave();
    void this.#kept?.leave();
    this.#kept = kept;
    await this.#show(kept);
  };

  readonly resume = async (): Promise<void> => {
    this.#closeStream();
    if (this.#kept) await this.#show(this.#kept);
  };

  readonly forget = (): void => {
    this.#set({ resumable: undefined });
    this.#dropKept();
  };

  /** After the take was sent, or in place of recording one. */
  readonly reset = (): void => {
    this.#dropTake();
    this.#closeStream();
    this.#set({ state: 'idle', error: undefined });
  };

  readonly discard = (): void => {
    const recorder = this.#recorder;
    if (recorder) Object.assign(recorder, { onstart: null, ondataavailable: null, onstop: null });
    this.stop();
    if (recorder) this.#ended(recorder);
    this.forget();
    this.reset();
  };

  readonly chooseDevice = (id: string): void => {
    this.#chooser?.choose(id);
    this.#prepareAgain();
  };

  async moveTo(draftKey: string | undefined): Promise<void> {
    if (draftKey === undefined || draftKey === this.options.draftKey) return;
    this.options.draftKey = draftKey;
    this.#release?.();
    this.#release = undefined;
    this.#hold();
    if (this.#kept) await this.#kept.moveTo(draftKey);
    else await this.findUnsent();
  }

  /** What was recorded stays in the store, for the next widget with this draft key. */
  close(): void {
    this.#closed = true;
    this.#turn++;
    this.#chooser?.dispose();
    setOpen(this, false);
    const isRunning = this.#recorder !== undefined;
    this.stop();
    const { take } = this.view.peek();
    if (take) URL.revokeObjectURL(take.url);
    if (!isRunning) void this.#leave();
  }

  get #maxBytes(): number {
    return Math.min(this.options.maxBytes ?? Infinity, uploadLimits.totalBytes) - spareBytes;
  }

  #follow(recorder: MediaRecorder | StreamRecorder, kept: KeptTake): void {
    const { maxSeconds } = this.options;
    let startedAt: number | undefined;
    const seconds = () => (startedAt === undefined ? 0 : (performance.now() - startedAt) / secondMs);
    const begin = () => {
      if (startedAt !== undefined) return;
      startedAt = performance.now();
      this.#set({ started: true });
      if (maxSeconds) this.#limit = setTimeout(this.stop, Math.min(maxSeconds * secondMs, longestTimerMs));
    };
    recorder.onstart = begin;
    recorder.ondataavailable = ({ data }: { data: Blob }) => {
      if (data.size === 0) return;
      begin();
      kept.add(data, seconds());
      if (recorder.state === 'inactive') return;
      const isFull = kept.size >= this.#maxBytes;
      if (isFull) showToast({ title: 'The recording was stopped', body: 'It is as large as it can be sent.' }, 0);
      // A page in the background has slow timers.
      if (isFull || seconds() >= (maxSeconds ?? Infinity)) this.stop();
    };
    recorder.onstop = () => {
      this.#ended(recorder);
      void this.#finish(kept);
    };
    this.#ticking = setInterval(() => this.#set({ elapsed: seconds() }), tickMs);
  }

  #ended(recorder: MediaRecorder | StreamRecorder): void {
    clearInterval(this.#ticking);
    clearTimeout(this.#limit);
    setRunning(recorder, false);
    if (this.#recorder === recorder) this.#recorder = undefined;
  }

  async #finish(kept: KeptTake): Promise<void> {
    if (this.#closed) return this.#leave();
    this.#closeStream();
    if (kept.size > 0) return this.#show(kept);
    this.#dropKept();
    this.#fail('Nothing was recorded.');
  }

  /** Until all is stored, the next widget would not find it. */
  async #leave(): Promise<void> {
    await this.#kept?.leave();
    this.#release?.();
  }

  async #show(kept: KeptTake): Promise<void> {
    const { blob, seconds } = await finishTake(kept);
    if (this.#closed || this.#kept !== kept) return;
    const take = { blob, url: URL.createObjectURL(blob), mime: kept.mime, seconds, kept };
    this.#set({ state: 'recorded', take, resumable: undefined, error: undefined });
  }

  /** Somebody pulled the plug, or ended the sharing of the screen. */
  #deviceLost(stream: MediaStream): void {
    const { state, stream: current } = this.view.peek();
    if (current !== stream) return;
    if (state === 'recording') {
      this.stop();
      if (this.kind !== 'screen')
        showToast({ title: 'The recording was stopped', body: 'A device was disconnected.' }, 0);
    } else if (this.kind === 'screen') this.reset();
    else this.#prepareAgain();
  }

  #prepareAgain(): void {
    if (this.view.peek().state === 'ready') void this.prepare();
  }

  #fail(error: string): void {
    this.#closeStream();
    this.#set({ state: 'error', error });
  }

  #closeStream(): number {
    setOpen(this, false);
    stopTracks(this.view.peek().stream);
    this.#set({ stream: undefined });
    return ++this.#turn;
  }

  #dropTake(): void {
    const { take } = this.view.peek();
    if (!take) return;
    this.#set({ take: undefined });
    // A player may still be showing it.
    setTimeout(() => URL.revokeObjectURL(take.url));
    this.#dropKept();
  }

  #dropKept(): void {
    void this.#kept?.drop();
    this.#kept = undefined;
  }

  #set(changes: Partial<RecordingView>): void {
    if (this.#closed) return;
    this.view.value = { ...this.view.peek(), ...changes };
    this.#hold();
  }

  /** While there is something to lose, the window knows. */
  #hold(): void {
    const { state, take } = this.view.peek();
    const { draftKey } = this.options;
    const isHeld = draftKey !== undefined && (state === 'recording' || (state === 'recorded' && take !== undefined));
    if (isHeld === (this.#release !== undefined)) return;
    this.#release?.();
    this.#release = isHeld ? holdRecording({ draftKey, discard: this.discard }) : undefined;
  }
}

const videoTypes = ['video/webm;codecs=vp8,opus', 'video/webm;codecs=vp9,opus', 'video/webm', 'video/mp4'];
/** A film with less is no pleasure to look at. */
const leastVideoBits = 1_000_000;
const usualVideoBits = 2_500_000;
/** The encoder may go over what it is told. */
const filledShare = 0.8;

/** Records a film so that the longest one that is wanted still fits. */
function makeRecorder(
  kind: RecordingKind,
  stream: MediaStream,
  maxBytes: number,
  maxSeconds = 0,
): MediaRecorder | StreamRecorder {
  if (kind === 'audio') return new WavRecorder(stream);
  const fitting = (filledShare * maxBytes * 8) / maxSeconds;
  return new MediaRecorder(stream, {
    mimeType: videoTypes.find((type) => MediaRecorder.isTypeSupported(type)),
    videoBitsPerSecond: Math.floor(clamp(fitting, leastVideoBits, usualVideoBits)),
  });
}

/** A phone that saves power may load nothing before somebody presses play. */
const longestWaitMs = 5 * secondMs;

/** How long a file plays; 0 when it is no sound or film that this browser reads. */
async function mediaSeconds(file: Blob): Promise<number> {
  const [kind] = file.type.split('/');
  if (kind !== 'audio' && kind !== 'video') return 0;
  const player = document.createElement(kind);
  const url = URL.createObjectURL(file);
  try {
    return await new Promise((resolve) => {
      player.preload = 'metadata';
      player.onloadedmetadata = () => resolve(Number.isFinite(player.duration) ? player.duration : 0);
      player.onerror = () => resolve(0);
      setTimeout(resolve, longestWaitMs, 0);
      player.src = url;
    });
  } finally {
    player.removeAttribute('src');
    URL.revokeObjectURL(url);
  }
}

/** Makes one file of a recording's parts, however it ended, which can be played and sought in. */
async function finishTake({ parts, mime, seconds }: KeptTake): Promise<{ blob: Blob; seconds: number }> {
  const [first] = parts;
  if (first instanceof File) return { blob: first, seconds };
  const blob = new Blob([...parts], { type: mime });
  if (first?.type.startsWith(pcmType)) {
    const rate = pcmRate(first.type);
    return { blob: new Blob([wavHead(blob.size, rate), blob], { type: mime }), seconds: blob.size / 2 / rate };
  }
  const finished = mime.includes('webm') ? await finishWebm(blob) : { blob };
  return { blob: finished.blob, seconds: finished.seconds ?? seconds };
}
