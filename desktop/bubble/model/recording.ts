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

  wav(): Uint8Array {
    return pcm16Wav(this.#blocks);
  }

  /** WAV files that can each be heard in one go, cut where nobody speaks. */
  parts(): Uint8Array[] {
    const sound = Buffer.concat(this.#blocks);
    const parts: Uint8Array[] = [];
    for (let start = 0; start < sound.length; ) {
      const end = sound.length - start <= longestPart ? sound.length : quietest(sound, start + longestPart);
      parts.push(pcm16Wav([sound.subarray(start, end)]));
      start = end;
    }
    return parts;
  }
}

function quietest(sound: Uint8Array, end: number): number {
  let found = end;
  let least = Infinity;
  for (let at = end - lookBack; at < end; at += frame) {
    const samples = pcm16ToFloat(sound.subarray(at, at + frame));
    const energy = samples.reduce((sum, sample) => sum + sample * sample, 0);
    if (energy > least) continue;
    least = energy;
    found = at + frame / 2;
  }
  return found;
}
