import { audioLimits, pcm16ToFloat } from '../../../common/sound/pcm.ts';
import { pcm16Wav } from '../../../common/sound/wav.ts';
import { minuteMs } from '../../../common/time/durations.ts';

const bytesPerMs = (audioLimits.sampleRate * 2) / 1000;
const longestPart = 5 * minuteMs * bytesPerMs;
/** A part ends where it is quietest within this time before it would be too long. */
const lookBack = 20_000 * bytesPerMs;
const frame = 200 * bytesPerMs;

/** What somebody said to the bubble: mono 16-bit sound, as it came from the page. */
export class Recording {
  readonly #blocks: Uint8Array[] = [];
  #length = 0;

  get bytes(): number {
    return this.#length;
  }

  /** False for a piece that is not the next one. */
  add(at: number, block: Uint8Array): boolean {
    if (at !== this.#length) return false;
    this.#blocks.push(block);
    this.#length += block.length;
    return true;
  }

  sound(): Uint8Array {
    return this.#slice(0, this.#length);
  }

  wav(): Uint8Array {
    return pcm16Wav(this.#blocks);
  }

  /** What can be heard in one go from this byte on. It ends where nobody speaks. */
  part(start: number): Uint8Array {
    const isLast = this.#length - start <= longestPart;
    const sound = this.#slice(start, isLast ? this.#length : start + longestPart);
    return isLast ? sound : sound.subarray(0, quietest(sound));
  }

  #slice(start: number, end: number): Uint8Array {
    const sound = new Uint8Array(end - start);
    let at = 0;
    for (const block of this.#blocks) {
      const wanted = block.subarray(Math.max(0, start - at), Math.max(0, end - at));
      if (wanted.length > 0) sound.set(wanted, Math.max(at, start) - start);
      at += block.length;
    }
    return sound;
  }
}

function quietest(sound: Uint8Array): number {
  let found = sound.length;
  let least = Infinity;
  for (let at = sound.length - lookBack; at < sound.length; at += frame) {
    const samples = pcm16ToFloat(sound.subarray(at, at + frame));
    const energy = samples.reduce((sum, sample) => sum + sample * sample, 0);
    if (energy > least) continue;
    least = energy;
    found = at + frame / 2;
  }
  return found;
}
