import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { fewValues } from '../../net/incoming/json-values.ts';
import { counterBytes, openAt, sealAt } from './agreement.ts';
import type { PeerVersion } from './handshake.ts';
import { type LinkWire, maxFrameBytes } from './link-wire.ts';
import { messageBytes, messageFrom } from './message-bytes.ts';

const counterSize = 8;
const minFrameBytes = counterSize + 16;
const maxHeld = 256;
/** With so much on its way, what follows waits here: some wires share their way with others. */
const fullBytes = 2 * mebibyte;
/** Who asks on and on, and takes no answer, would fill this PC's memory. */
const maxUnsentBytes = 96 * mebibyte;

interface Peer {
  id: string;
  publicKey: Uint8Array;
  version: PeerVersion;
}

/** A message as it goes over a link. */
export interface Packed {
  parts: readonly Uint8Array[];
  bytes: number;
}

interface Unsent extends Packed {
  left?(): void;
}

/** `plain` is the message as it came. */
type MessageListener = (message: unknown, plain: Uint8Array) => void;
type CloseListener = (code: number, reason: unknown) => void;

/** JSON messages between two devices that have proved who they are. Only a handshake makes one. */
export class LinkChannel {
  closed = false;
  #sent = 0n;
  #received = -1n;
  /** What came before anybody listened. */
  #held: Parameters<MessageListener>[] = [];
  #isHandingOver = false;
  readonly #onMessage: MessageListener[] = [];
  readonly #onClose: CloseListener[] = [];
  /** What has not left, in order. Some of it the wire has. */
  readonly #unsent = new Set<Unsent>();
  readonly #waiting = new Set<Unsent>();
  #unsentBytes = 0;
  #waitingBytes = 0;
  /** How many values the peer may send at once. Whoever knows its rights raises it. */
  maxValues = (): number => fewValues;

  constructor(
    private readonly wire: LinkWire,
    readonly peer: Peer,
    private readonly keys: { send: Uint8Array; receive: Uint8Array },
  ) {
    wire.onMessage((frame, isText) => this.receive(frame, isText));
    wire.onClose((code, reason) => this.#end(code, reason));
  }

  send(message: unknown): void {
    if (this.closed) throw new Error('Channel closed');
    this.post(pack(message));
  }

  /** `left`: it waits here no longer, be it that the link has ended. */
  post({ parts, bytes }: Packed, left?: () => void): void {
    if (this.closed) throw new Error('Channel closed');
    const message = { parts, bytes, left };
    for (const list of [this.#unsent, this.#waiting]) list.add(message);
    this.#unsentBytes += bytes;
    this.#waitingBytes += bytes;
    if (this.#unsentBytes > maxUnsentBytes) this.close();
    else this.#flush();
  }

  /** More would wait behind what is on its way. */
  get hasRoom(): boolean {
    return this.#unsentBytes < fullBytes;
  }

  /** Slows the peer, where the wire can. */
  pause(): void {
    this.wire.pause?.();
  }

  resume(): void {
    this.wire.resume?.();
  }

  /** The listener also gets what was held for it, right after this call. */
  onMessage(listener: MessageListener): void {
    this.#onMessage.push(listener);
    if (this.#held.length === 0 || this.#isHandingOver) return;
    this.#isHandingOver = true;
    queueMicrotask(() => {
      this.#isHandingOver = false;
      for (const held of this.#held.splice(0)) if (!this.closed) this.#deliver(...held);
    });
  }

  onClose(listener: CloseListener): void {
    this.#onClose.push(listener);
  }

  receive(frame: Uint8Array, isText: boolean): void {
    if (this.closed) return;
    const message = isText ? undefined : this.#open(frame);
    const isHeard = this.#onMessage.length > 0 && !this.#isHandingOver;
    if (!message || (!isHeard && this.#held.length === maxHeld)) this.close();
    else if (isHeard) this.#deliver(...message);
    else this.#held.push(message);
  }

  close(code = 1000, reason = 'bye'): void {
    if (this.closed) return;
    this.wire.close(code, reason);
    this.#end(code, reason);
  }

  #flush(): void {
    for (const message of this.#waiting) {
      if (this.closed || this.#unsentBytes - this.#waitingBytes >= fullBytes) return;
      this.#waiting.delete(message);
      this.#waitingBytes -= message.bytes;
      const counter = this.#sent++;
      const frame = sealAt(this.keys.send, counter, message.parts, counterBytes(counter));
      try {
        this.wire.send(frame, () => this.#left(message));
      } catch {
        this.close();
      }
    }
  }

  #left(message: Unsent): void {
    if (!this.#unsent.delete(message)) return;
    this.#unsentBytes -= message.bytes;
    this.#flush();
    message.left?.();
  }

  /** Nothing for a frame that was replayed, sent out of order, or made by anybody but the peer. */
  #open(frame: Uint8Array): Parameters<MessageListener> | undefined {
    if (frame.length < minFrameBytes || frame.length > maxFrameBytes) return undefined;
    const counter = Buffer.from(frame.buffer, frame.byteOffset, counterSize).readBigUInt64BE();
    if (counter <= this.#received) return undefined;
    this.#received = counter;
    const plain = openAt(this.keys.receive, counter, frame.subarray(counterSize));
    return plain && attempt(() => [messageFrom(plain, this.maxValues), plain]);
  }

  #deliver(...message: Parameters<MessageListener>): void {
    // What a peer sends must never end the runtime, whatever a listener makes of it.
    for (const listener of [...this.#onMessage]) attempt(() => listener(...message));
  }

  #end(code: number, reason: unknown): void {
    if (this.closed) return;
    this.closed = true;
    this.#held = [];
    for (const listener of this.#onClose) listener(code, reason);
    const unsent = [...this.#unsent];
    for (const list of [this.#unsent, this.#waiting]) list.clear();
    for (const { left } of unsent) left?.();
  }
}

/** Fails for what is too large for a link. */
export function pack(message: unknown): Packed {
  const parts = messageBytes(message);
  const bytes = parts.reduce((sum, { length }) => sum + length, 0);
  if (bytes + minFrameBytes <= maxFrameBytes) return { parts, bytes };
  const text = `Too large for the link: ${(bytes / mebibyte).toFixed(1)} MB (at most 8 MB per message).`;
  throw new OstrelError('bad_request', text, { details: { reachable: false, bytes } });
}
