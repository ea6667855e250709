import { PauseMeter } from '../../../../common/sound/pause-meter.ts';
import { audioLimits, pcm16ToFloat } from '../../../../common/sound/pcm.ts';
import { soundLevel } from '../../../../common/sound/sound-level.ts';
import { leastVoiceMs, VoiceMeter } from '../../../../common/sound/speech-ms.ts';
import { type Block, lengthOf, reach, shortenPauses } from './sound-blocks.ts';

/** A stretch of speech that is transcribed by itself: 16-bit PCM at 16 kHz. */
export interface Piece {
  pcm: Uint8Array[];
  ms: number;
}

const bytesPerMs = (2 * audioLimits.sampleRate) / 1000;
const longLeadMs = 1200;
const keptLeadMs = 600;
const pauseCutFromMs = 25_000;
const cutPauseMs = 600;
const halfPauseMs = 300;
const mostMs = 90_000;
const lateMs = 8000;
const quietestMs = 300;

/**
 * Cuts what somebody says into pieces while they speak: at a pause, or where it is quietest when none comes. Silence
 * before the first word and long pauses go.
 */
export class PieceCutter {
  readonly #pauses = new PauseMeter();
  #blocks: Block[] = [];
  #ms = 0;
  /** How long the end of the blocks has been quiet. */
  #quietMs = 0;

  /** Gives a piece once it is cut. */
  push(pcm: Uint8Array): Piece | undefined {
    if (pcm.length === 0) return undefined;
    const ms = pcm.length / bytesPerMs;
    const level = soundLevel(pcm16ToFloat(pcm));
    const quiet = this.#pauses.isQuiet(level, ms);
    this.#blocks.push({ pcm, ms, level, quiet });
    this.#ms += ms;
    this.#quietMs = quiet ? this.#quietMs + ms : 0;
    if (this.#quietMs >= this.#ms && this.#ms > longLeadMs) this.#dropLead();
    if (this.#ms >= pauseCutFromMs && this.#quietMs >= cutPauseMs) return this.#cut(this.#middleOfPause());
    if (this.#ms >= mostMs) return this.#cut(this.#quietestPlace());
    return undefined;
  }

  /** What the next piece begins with so far. */
  rest(): Uint8Array[] {
    return this.#blocks.map(({ pcm }) => pcm);
  }

  /** The rest. */
  flush(): Piece | undefined {
    return this.#blocks.length > 0 ? this.#cut(this.#blocks.length) : undefined;
  }

  #dropLead(): void {
    let dropped = 0;
    for (const { ms } of this.#blocks.slice(0, -1)) {
      if (this.#ms - ms < keptLeadMs) break;
      this.#ms -= ms;
      dropped++;
    }
    this.#blocks.splice(0, dropped);
    this.#quietMs = this.#ms;
  }

  #middleOfPause(): number {
    const start = this.#blocks.findLastIndex(({ quiet }) => !quiet) + 1;
    return reach(this.#blocks, start, halfPauseMs);
  }

  #quietestPlace(): number {
    const blocks = this.#blocks;
    let first = blocks.length;
    for (let ms = blocks[first - 1]?.ms ?? 0; first > 0 && ms <= lateMs; ms += blocks[first - 1]?.ms ?? 0) first--;
    let place = blocks.length;
    let quietest = Number.POSITIVE_INFINITY;
    for (let start = first; start < blocks.length; start++) {
      const window = blocks.slice(start, reach(blocks, start, quietestMs));
      const ms = lengthOf(window);
      if (ms < quietestMs) break;
      const level = window.reduce((sum, block) => sum + block.level * block.ms, 0) / ms;
      if (level >= quietest) continue;
      quietest = level;
      place = reach(blocks, start, quietestMs / 2);
    }
    return place;
  }

  #cut(at: number): Piece {
    const blocks = shortenPauses(this.#blocks.splice(0, Math.max(1, at)));
    this.#ms = lengthOf(this.#blocks);
    this.#quietMs = lengthOf(this.#blocks.slice(this.#blocks.findLastIndex(({ quiet }) => !quiet) + 1));
    return { pcm: blocks.map(({ pcm }) => pcm), ms: lengthOf(blocks) };
  }
}

/** Whether somebody speaks in these runs of 16-bit PCM. */
export function hasVoice(pcm: readonly Uint8Array[], sampleRate: number = audioLimits.sampleRate): boolean {
  const meter = new VoiceMeter(sampleRate);
  for (const run of pcm) meter.add(pcm16ToFloat(run));
  return meter.voicedMs() >= leastVoiceMs;
}
