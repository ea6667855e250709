import { attempt } from '../../../common/attempt.ts';
import { type LinkWire, maxFrameBytes } from '../link/link-wire.ts';

const pieceBytes = 16 * 1024;
const maxTextBytes = 16 * 1024;
/** The largest frame of a link, and what the link adds to it. */
const maxMessageBytes = maxFrameBytes + 1024;
const maxBufferedBytes = 16 * 1024 * 1024;
/** The channel slows down with the length of its own queue, so the rest waits here. */
const fullBytes = 256 * 1024;
const lowBytes = 64 * 1024;
const brokenCode = 1006;
const refusedCode = 4000;

type Data = string | Buffer;

interface Queued {
  data: Data;
  left?(): void;
}

/** As much of a WebRTC data channel as is used here. */
export interface DataChannel {
  readonly bufferedAmount: number;
  bufferedAmountLowThreshold: number;
  readonly bufferedAmountLow: { subscribe(listener: () => void): unknown };
  onmessage?: ((event: { data: Data }) => void) | null;
  onclose?: (() => void) | null;
  send(data: Data): void;
  close(): void;
}

/** A data channel as a wire: texts go whole, bytes in pieces that each say whether another follows. */
export class FramedChannel implements LinkWire {
  #isClosed = false;
  #isTrusted = false;
  #hasGreeted = false;
  #received = 0;
  #pieces: Buffer[] = [];
  #size = 0;
  #queue: Queued[] = [];
  #queued = 0;
  readonly #onMessage: ((frame: Uint8Array, isText: boolean) => void)[] = [];
  readonly #onClose: ((code: number, reason: unknown) => void)[] = [];

  constructor(private readonly channel: DataChannel) {
    channel.bufferedAmountLowThreshold = lowBytes;
    channel.bufferedAmountLow.subscribe(() => this.#flush());
    channel.onmessage = ({ data }) => {
      if (!this.#isClosed) this.#receive(data);
    };
    channel.onclose = () => this.close(brokenCode, 'channel closed');
  }

  send(frame: string | Uint8Array, left?: () => void): void {
    if (this.#isClosed) return;
    if (this.#queued + this.channel.bufferedAmount > maxBufferedBytes) {
      this.close(brokenCode, 'send buffer full');
      return;
    }
    if (typeof frame === 'string') this.#enqueue({ data: frame, left });
    else
      for (let at = 0; at === 0 || at < frame.length; at += pieceBytes) {
        const hasMore = at + pieceBytes < frame.length;
        const data = Buffer.concat([Buffer.of(hasMore ? 1 : 0), frame.subarray(at, at + pieceBytes)]);
        this.#enqueue({ data, left: hasMore ? undefined : left });
      }
    this.#flush();
  }

  onMessage(listener: (frame: Uint8Array, isText: boolean) => void): void {
    this.#onMessage.push(listener);
  }

  onClose(listener: (code: number, reason: unknown) => void): void {
    this.#onClose.push(listener);
  }

  trusted(): void {
    this.#isTrusted = true;
  }

  close(code = 1000, reason = ''): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#pieces = [];
    this.#queue = [];
    attempt(() => this.channel.close());
    queueMicrotask(() => {
      for (const listener of this.#onClose) attempt(() => listener(code, reason));
    });
  }

  #enqueue(piece: Queued): void {
    this.#queue.push(piece);
    this.#queued += Buffer.byteLength(piece.data);
  }

  #flush(): void {
    try {
      while (!this.#isClosed && this.channel.bufferedAmount < fullBytes) {
        const piece = this.#queue.shift();
        if (!piece) return;
        this.#queued -= Buffer.byteLength(piece.data);
        this.channel.send(piece.data);
        piece.left?.();
      }
    } catch {
      this.close(brokenCode, 'send failed');
    }
  }

  #receive(data: Data): void {
    const isText = typeof data === 'string';
    const bytes = isText ? Buffer.from(data) : data;
    const wrong = this.#wrongWith(bytes, isText);
    if (wrong) this.close(refusedCode, wrong);
    else if (isText) {
      this.#hasGreeted = true;
      this.#deliver(bytes, true);
    } else this.#collect(bytes);
  }

  #wrongWith(bytes: Buffer, isText: boolean): string | undefined {
    this.#received += bytes.length;
    const isEarly = this.#received > maxTextBytes || (!isText && !this.#hasGreeted);
    if (!this.#isTrusted && isEarly) return 'not a handshake';
    if (isText) return this.#pieces.length > 0 || bytes.length > maxTextBytes ? 'bad text' : undefined;
    const [flag, size] = [bytes[0], bytes.length - 1];
    const isPiece = flag === 1 ? size === pieceBytes : flag === 0 && size >= 1 && size <= pieceBytes;
    if (!isPiece) return 'bad piece';
    return this.#size + size > maxMessageBytes ? 'too large' : undefined;
  }

  #collect(bytes: Buffer): void {
    this.#size += bytes.length - 1;
    this.#pieces.push(bytes.subarray(1));
    if (bytes[0] === 1) return;
    const message = Buffer.concat(this.#pieces.splice(0));
    this.#size = 0;
    this.#deliver(message, false);
  }

  #deliver(bytes: Uint8Array, isText: boolean): void {
    for (const listener of [...this.#onMessage]) attempt(() => listener(bytes, isText));
  }
}
