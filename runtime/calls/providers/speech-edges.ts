import { PauseMeter } from '../../../common/sound/pause-meter.ts';
import { pcm16ToFloat } from '../../../common/sound/pcm.ts';
import { soundLevel } from '../../../common/sound/sound-level.ts';

const bytesPerMs = 48;
const startMs = 80;
const usualPauseMs = 700;

/** Hears in 24 kHz PCM when somebody begins to speak and when they stop, for a provider that does not tell. */
export class SpeechEdges {
  readonly #pauses = new PauseMeter();
  #loudMs = 0;
  #stop?: NodeJS.Timeout;

  constructor(
    private readonly started: () => void,
    private readonly stopped: () => void,
    private readonly pauseMs = usualPauseMs,
  ) {}

  get speaking(): boolean {
    return this.#stop !== undefined;
  }

  push(pcm: Uint8Array): void {
    const ms = pcm.length / bytesPerMs;
    const quiet = this.#pauses.isQuiet(soundLevel(pcm16ToFloat(pcm)), ms);
    this.#loudMs = quiet ? 0 : this.#loudMs + ms;
    if (this.#loudMs >= startMs) this.begin();
  }

  /** The provider noticed it, too. A microphone that falls silent altogether also ends the speech. */
  begin(): void {
    if (this.#stop) {
      this.#stop.refresh();
      return;
    }
    this.#stop = setTimeout(() => this.#end(), this.pauseMs).unref();
    this.started();
  }

  /** The provider takes the sentence for whole, and it may know so before the pause is long enough. */
  rest(): void {
    if (this.#loudMs === 0) this.#end();
  }

  close(): void {
    clearTimeout(this.#stop);
    this.#stop = undefined;
  }

  #end(): void {
    if (!this.#stop) return;
    this.close();
    this.stopped();
  }
}
