import { signal } from '@preact/signals';
import { clamp } from '../../../../common/clamp.ts';
import { soundLevel } from '../../../../common/sound/sound-level.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { playOnCallSpeaker } from '../devices/call-speaker.ts';
import { meterLevel } from '../sound/levels.ts';

const resumeMs = 500;
/** A piece that is not over by then has lost its output. */
const spareMs = 3000;

/** What this window's live voice says, for the other people in its call. They hear no provider. */
export const voiceSound = signal<MediaStream | undefined>(undefined);

interface Pause {
  over: Promise<void>;
  end(): void;
}

interface PlayedPiece {
  seconds: number;
  stop(): void;
}

/**
 * A voice's way to the loudspeaker: here it sounds, stands still and falls silent. All voices of agents take it, but for
 * those of the browser and the phone's app (`system-voice.ts`). `hush-times.ts` rests on how soon it is silent.
 */
export class VoiceOutlet {
  #made?: AudioContext;
  #pause?: Pause;
  #forOthers?: MediaStreamAudioDestinationNode;

  /** The graph that plays it all. */
  get context(): AudioContext {
    this.#made ??= new AudioContext();
    return this.#made;
  }

  /** Whoever asks for it once gets all that is played from then on. */
  get forOthers(): MediaStreamAudioDestinationNode {
    this.#forOthers ??= this.context.createMediaStreamDestination();
    return this.#forOthers;
  }

  /** Pages may start sound only from a press: whoever speaks later calls this in one. */
  async unlock(): Promise<void> {
    await this.#open().catch(() => {});
  }

  /** Sound stands still, and goes on where it was. */
  hush(on: boolean): void {
    if (on) {
      this.#pause ??= newPause();
      this.#made?.suspend().catch(() => {});
    } else {
      this.#pause?.end();
      this.#pause = undefined;
      this.#made?.resume().catch(() => {});
    }
  }

  /** Plays at that time of the context, or at once. `onEnd` does not run for what is stopped. */
  play(samples: Float32Array, sampleRate: number, onEnd: () => void, at = 0): PlayedPiece {
    const { context } = this;
    const buffer = context.createBuffer(1, samples.length, sampleRate);
    buffer.getChannelData(0).set(samples);
    const source = new AudioBufferSourceNode(context, { buffer });
    source.connect(context.destination);
    if (this.#forOthers) source.connect(this.#forOthers);
    source.onended = onEnd;
    source.start(at);
    const stop = () => {
      source.onended = null;
      source.stop();
      source.disconnect();
    };
    return { seconds: buffer.duration, stop };
  }

  /**
   * Plays as soon as it may. Gives the function that stops it, after which `onEnd` does not run. It says which part was
   * heard, from 0 to 1.
   */
  async playSoon(samples: Float32Array, sampleRate: number, onEnd: () => void): Promise<() => number> {
    await this.#open();
    const { context } = this;
    if (context.state !== 'running') throw new Error('audio output is not allowed yet');
    const seconds = samples.length / sampleRate;
    const end = endByLimit(seconds * 1000 + spareMs, () => {
      piece.stop();
      onEnd();
    });
    const startedAt = context.currentTime + (context.outputLatency || 0);
    const piece = this.play(samples, sampleRate, end.end);
    return () => {
      end.drop();
      piece.stop();
      return clamp((context.currentTime - startedAt) / seconds, 0, 1);
    };
  }

  /** A voice that comes as a stream. */
  stream(): VoiceStream {
    return new VoiceStream(this);
  }

  close(): void {
    if (this.#made && this.#made.state !== 'closed') void this.#made.close();
  }

  async #open(): Promise<void> {
    const { context } = this;
    do {
      // Without a pause it begins at once: some browsers forget the press otherwise.
      if (this.#pause) await this.#pause.over;
      if (context.state !== 'running') await waitAtMost(resumeMs, context.resume());
    } while (this.#pause);
  }
}

function newPause(): Pause {
  let end = () => {};
  const over = new Promise<void>((resolve) => (end = resolve));
  return { over, end };
}

/** A stream cannot stand still: hushed, it goes on unheard. */
export class VoiceStream {
  readonly #sound = new Audio();
  readonly #leaveSpeaker = playOnCallSpeaker(this.#sound);
  readonly #heardByOthers: GainNode;
  #level = () => 0;

  constructor(private readonly outlet: VoiceOutlet) {
    this.#sound.autoplay = true;
    this.#heardByOthers = new GainNode(outlet.context);
    this.#heardByOthers.connect(outlet.forOthers);
  }

  play(stream: MediaStream): void {
    const { context } = this.outlet;
    this.#sound.srcObject = stream;
    this.#level = levelOf(context, stream);
    context.createMediaStreamSource(stream).connect(this.#heardByOthers);
  }

  /** How loud it is right now. */
  get level(): number {
    return this.#sound.muted ? 0 : this.#level();
  }

  hush(on: boolean): void {
    this.#sound.muted = on;
    this.#heardByOthers.gain.value = on ? 0 : 1;
  }

  close(): void {
    this.#leaveSpeaker();
    this.#sound.pause();
    this.#sound.srcObject = null;
    this.#heardByOthers.disconnect();
  }
}

function levelOf(context: AudioContext, stream: MediaStream): () => number {
  const analyser = new AnalyserNode(context, { fftSize: 1024 });
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  return () => {
    analyser.getFloatTimeDomainData(samples);
    return meterLevel(soundLevel(samples));
  };
}

/** Ends a line once: by `end`, or when its time is up. A browser or phone may never tell that a line is over. */
export function endByLimit(limitMs: number, onEnd: () => void): { end(): void; drop(): void } {
  let isOver = false;
  const timer = setTimeout(end, limitMs);
  function drop(): void {
    isOver = true;
    clearTimeout(timer);
  }
  function end(): void {
    if (isOver) return;
    drop();
    onEnd();
  }
  return { end, drop };
}
