const loudestPause = 0.012;
const quietestLimit = 0.003;
const leastVoice = 0.006;
const floorRiseMs = 10_000;
const voiceFadeMs = 20_000;

/** Tells pauses from speech by the loudness of this room and this voice. */
export class PauseMeter {
  #floor = Number.POSITIVE_INFINITY;
  #voice = 0;

  isQuiet(level: number, ms: number): boolean {
    this.#floor = level < this.#floor ? level : this.#floor + (level - this.#floor) * Math.min(1, ms / floorRiseMs);
    this.#voice = Math.max(level, this.#voice * (1 - Math.min(1, ms / voiceFadeMs)));
    const byVoice =
      this.#voice < leastVoice ? loudestPause : Math.min(loudestPause, Math.max(this.#voice / 2, this.#floor * 1.5));
    return level <= Math.min(byVoice, Math.max(quietestLimit, this.#floor * 3));
  }
}
