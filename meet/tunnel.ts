import type { Guest } from './guest.ts';

/** So much of a tunnel may be on its way from an end that counts. It hears of what has left in pieces. */
export const roomBytes = 1024 * 1024;
const pieceBytes = roomBytes / 4;
/** From an end that counts nothing, or forgets to. */
const mostBytes = 4 * 1024 * 1024;
const stuckMs = 20_000;

interface WayParts {
  from: Guest;
  to: Guest;
  /** `from` may send so many bytes more. */
  left(bytes: number): void;
  /** The tunnel has to end. */
  stuck(): void;
}

/** One direction of a tunnel, and what waits there for a device that reads slowly. */
export class TunnelWay {
  #waiting = 0;
  #untold = 0;
  #stuck?: NodeJS.Timeout;

  constructor(private readonly parts: WayParts) {}

  get from(): Guest {
    return this.parts.from;
  }

  get to(): Guest {
    return this.parts.to;
  }

  /**
   * Whoever counts waits with this tunnel alone. An older device can only be kept waiting with all that it says, so it waits
   * for a device that reads on, and never for a stranger.
   */
  sent(bytes: number, isForStranger: boolean): void {
    const { from, stuck } = this.parts;
    this.#waiting += bytes;
    if (this.#waiting < mostBytes) return;
    if (from.counts || isForStranger) stuck();
    else {
      from.socket.pause();
      this.#stuck ??= setTimeout(stuck, stuckMs).unref();
    }
  }

  left(bytes: number): void {
    this.#waiting -= bytes;
    this.#untold += bytes;
    if (this.#waiting < mostBytes) this.release();
    else this.#stuck?.refresh();
    if (!this.from.counts || this.#untold < pieceBytes) return;
    this.parts.left(this.#untold);
    this.#untold = 0;
  }

  /** Nobody waits here any more. */
  release(): void {
    if (!this.#stuck) return;
    clearTimeout(this.#stuck);
    this.#stuck = undefined;
    this.from.socket.resume();
  }
}
