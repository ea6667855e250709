/** The two clocks drift apart by less than this. */
const drift = 0.0005;

/** How far the sound that arrives is behind what sounds now: a busy page gets it late. */
export class SoundLag {
  #soundMs = 0;
  #least = Number.POSITIVE_INFINITY;

  /** Takes how much sound came, and when. */
  feed(ms: number, now: number): number {
    this.#soundMs += ms;
    const behind = now - this.#soundMs;
    this.#least = Math.min(this.#least + ms * drift, behind);
    return behind - this.#least;
  }
}
