import { attempt } from '../../../common/attempt.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { LinkWire } from './link-wire.ts';

const maxHandshakeBytes = 4096;
const maxHeld = 256;
const maxHeldBytes = 16 * 1024 * 1024;

interface Frame {
  bytes: Uint8Array;
  isText: boolean;
}

/** The frames of a wire until its channel exists. What a stranger sends meanwhile is bounded. */
export class HandshakeFrames {
  #frames: Frame[] = [];
  #ended = false;
  #isOver = false;
  #news = () => {};

  constructor(wire: LinkWire) {
    wire.onMessage((bytes, isText) => {
      if (this.#isOver) return;
      this.#frames.push({ bytes, isText });
      const size = this.#frames.reduce((sum, frame) => sum + frame.bytes.length, 0);
      if (this.#frames.length > maxHeld || size > maxHeldBytes) {
        // A stranger may go on sending long after it was told to stop.
        this.rest();
        this.#ended = true;
        wire.close();
      }
      this.#news();
    });
    wire.onClose(() => {
      this.#ended = true;
      this.#news();
    });
  }

  /** The other side has gone. */
  get ended(): boolean {
    return this.#ended;
  }

  /** The next frame, with its text. A repeat of `skip` is passed over. */
  async next(signal: AbortSignal, skip?: string): Promise<{ text: string; fields: JsonObject }> {
    while (this.#frames.length === 0) {
      if (signal.aborted) throw new Error('Handshake timed out');
      if (this.#ended) throw otherSideGone();
      await new Promise<void>((resolve) => {
        this.#news = resolve;
        signal.addEventListener('abort', () => resolve(), { once: true });
      });
    }
    const [frame] = this.#frames.splice(0, 1);
    if (!frame?.isText || frame.bytes.length > maxHandshakeBytes) throw new Error('Handshake: unexpected frame');
    const text = Buffer.from(frame.bytes).toString();
    if (text === skip) return this.next(signal, skip);
    const value = attempt(() => ({ json: JSON.parse(text) as unknown }));
    if (!value) throw new Error('Handshake: invalid JSON');
    return { text, fields: isPlainObject(value.json) ? value.json : {} };
  }

  /** Ends the watch, and gives what came after the last frame that was taken. */
  rest(): Frame[] {
    this.#isOver = true;
    return this.#frames.splice(0);
  }
}

export function otherSideGone(): Error {
  return new Error('Handshake: the other side closed the connection');
}
