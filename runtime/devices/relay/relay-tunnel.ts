import { attempt } from '../../../common/attempt.ts';
import type { LinkWire } from '../link/link-wire.ts';
import type { LinkCipher } from './relay-box.ts';
import type { Tunnel } from './relay-ways.ts';

export const tunnelIdBytes = 4;
const headBytes = tunnelIdBytes + 1;
const maxPartBytes = 60 * 1024;
const sealedFlag = 1;
const moreFlag = 2;
const maxSealedBytes = 16 * 1024;
const maxPlainBytes = 8 * 1024 * 1024 + 1024;
/** Each part that waits costs more than its bytes. */
const maxParts = 8 * 1024;
const noStatusCode = 1005;
const errorCode = 1006;

type MessageListener = Parameters<LinkWire['onMessage']>[0];
type CloseListener = Parameters<LinkWire['onClose']>[0];

/** How a tunnel uses the connection that it shares. */
export interface TunnelLink {
  send(frame: Uint8Array, left?: () => void): void;
  /** Tells the server. */
  close(): void;
}

interface TunnelParts {
  /** What the server calls the tunnel. */
  id: number;
  fingerprint: string;
  link: TunnelLink;
  cipher: LinkCipher;
}

/**
 * Texts are sealed for the other device. Bytes pass as they are: a link has sealed them already. So none are taken
 * before a first text has proved who is at the other end.
 */
export class RelayTunnel implements Tunnel {
  closed = false;
  #proven = false;
  #parts: Uint8Array[] = [];
  #size = 0;
  readonly #onMessage: MessageListener[] = [];
  readonly #onClose: CloseListener[] = [];

  constructor(private readonly parts: TunnelParts) {}

  get id(): number {
    return this.parts.id;
  }

  get fingerprint(): string {
    return this.parts.fingerprint;
  }

  send(frame: string | Uint8Array, left?: () => void): void {
    if (this.closed) return;
    const isText = typeof frame === 'string';
    const bytes = isText ? this.parts.cipher.seal(Buffer.from(frame)) : frame;
    const flags = isText ? sealedFlag : 0;
    for (let from = 0; !this.closed && (from === 0 || from < bytes.length); from += maxPartBytes) {
      const part = bytes.subarray(from, from + maxPartBytes);
      const hasMore = from + maxPartBytes < bytes.length;
      const head = Buffer.alloc(headBytes);
      head.writeUInt32BE(this.id);
      head.writeUInt8(hasMore ? flags | moreFlag : flags, tunnelIdBytes);
      this.parts.link.send(Buffer.concat([head, part]), hasMore ? undefined : left);
    }
  }

  close(): void {
    if (this.closed) return;
    this.parts.link.close();
    this.ended();
  }

  onMessage(listener: MessageListener): void {
    this.#onMessage.push(listener);
  }

  onClose(listener: CloseListener): void {
    this.#onClose.push(listener);
  }

  /** A frame that the connection brought for this tunnel. */
  receive(frame: Uint8Array): void {
    if (this.closed || frame.length < headBytes) return;
    const flags = frame[tunnelIdBytes] ?? 0;
    const isSealed = (flags & sealedFlag) !== 0;
    const part = frame.subarray(headBytes);
    this.#size += part.length;
    const maxBytes = this.#proven && !isSealed ? maxPlainBytes : maxSealedBytes;
    const isForeign = !this.#proven && !isSealed;
    if (isForeign || this.#size > maxBytes || this.#parts.push(part) > maxParts) this.close();
    else if ((flags & moreFlag) === 0) this.#deliver(isSealed);
  }

  /** The connection has no such tunnel any more. */
  ended(reason?: { error: string }): void {
    if (this.closed) return;
    this.closed = true;
    this.#forget();
    queueMicrotask(() => {
      for (const listener of [...this.#onClose]) attempt(() => listener(reason ? errorCode : noStatusCode, reason));
    });
  }

  #deliver(isSealed: boolean): void {
    const message = this.#parts.length === 1 && this.#parts[0] ? this.#parts[0] : Buffer.concat(this.#parts);
    this.#forget();
    const plain = isSealed ? this.parts.cipher.open(message) : message;
    if (plain) {
      this.#proven = true;
      for (const listener of [...this.#onMessage]) attempt(() => listener(plain, isSealed));
    } else this.close();
  }

  #forget(): void {
    this.#parts = [];
    this.#size = 0;
  }
}
