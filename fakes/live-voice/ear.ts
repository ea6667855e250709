import { pcm16ToFloat } from '../../common/sound/pcm.ts';
import { soundLevel } from '../../common/sound/sound-level.ts';

const pauseMs = 300;
const leastLevel = 0.01;

interface Hearer {
  /** At this time of all the sound that has come. */
  started(atMs: number): void;
  ended(pcm: Uint8Array, atMs: number): void;
}

/** Cuts a stream of 16-bit PCM into what is said between two pauses. */
export class Ear {
  #parts: Uint8Array[] = [];
  #speaks = false;
  #quietMs = 0;
  #ms = 0;

  constructor(
    private readonly sampleRate: number,
    private readonly hearer: Hearer,
  ) {}

  push(pcm: Uint8Array): void {
    const ms = (pcm.length / 2 / this.sampleRate) * 1000;
    const loud = soundLevel(pcm16ToFloat(pcm)) > leastLevel;
    this.#ms += ms;
    this.#quietMs = loud ? 0 : this.#quietMs + ms;
    if (loud && !this.#speaks) {
      this.#speaks = true;
      this.hearer.started(Math.round(this.#ms - ms));
    }
    if (!this.#speaks) return;
    this.#parts.push(pcm);
    if (this.#quietMs < pauseMs) return;
    this.#speaks = false;
    this.hearer.ended(Buffer.concat(this.#parts.splice(0)), Math.round(this.#ms));
  }
}
