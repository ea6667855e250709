interface Frame {
  bytes: Uint8Array;
  left?(): void;
}

/**
 * What one tunnel sends. The server says how much of it may be on its way: whoever reads slowly at the other end keeps
 * only this tunnel waiting, and nothing else that goes through the connection.
 */
export class TunnelQueue {
  waitingBytes = 0;
  readonly #waiting = new Set<Frame>();
  #onWay = 0;

  constructor(
    private readonly room: number,
    private readonly post: (frame: Uint8Array, left?: () => void) => void,
  ) {}

  send(bytes: Uint8Array, left?: () => void): void {
    this.#waiting.add({ bytes, left });
    this.waitingBytes += bytes.length;
    this.#flush();
  }

  /** The server has passed on so much. */
  passed(bytes: number): void {
    this.#onWay = Math.max(0, this.#onWay - bytes);
    this.#flush();
  }

  clear(): void {
    this.#waiting.clear();
    this.waitingBytes = 0;
  }

  #flush(): void {
    for (const frame of this.#waiting) {
      if (this.#onWay >= this.room) return;
      this.#waiting.delete(frame);
      this.waitingBytes -= frame.bytes.length;
      this.#onWay += frame.bytes.length;
      this.post(frame.bytes, frame.left);
    }
  }
}
