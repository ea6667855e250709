import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { counterBytes, openAt, sealAt } from './agreement.ts';
import type { PeerVersion } from './handshake.ts';
import { fewValues } from './json-values.ts';
import { type LinkWire, maxFrameBytes } from './link-wire.ts';
import { messageBytes, messageFrom } from './message-bytes.ts';

const counterSize = 8;
const minFrameBytes = counterSize + 16;
const maxHeld = 256;
const mib = 1024 * 1024;

interface Peer {
  id: string;
  publicKey: Uint8Array;
  version: PeerVersion;
}

type MessageListener = (message: unknown) => void;
type CloseListener = (code: number, reason: unknown) => void;

/** JSON messages between two devices that have proved who they are. Only a handshake makes one. */
export class LinkChannel {
  closed = false;
  #sent = 0n;
  #received = -1n;
  /** What came before anybody listened. */
  #held: unknown[] = [];
  #isHandingOver = false;
  readonly #onMessage: MessageListener[] = [];
  readonly #onClose: CloseListener[] = [];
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
    const plain = messageBytes(message);
    const bytes = plain.reduce((sum, { length }) => sum + length, 0);
    if (bytes + minFrameBytes > maxFrameBytes) {
      const text = `Too large for the link: ${(bytes / mib).toFixed(1)} MB (at most 8 MB per message).`;
      throw new OstrelError('bad_request', text, { details: { reachable: false, bytes } });
    }
    const counter = this.#sent++;
    const frame = sealAt(this.keys.send, counter, plain, counterBytes(counter));
    try {
      this.wire.send(frame);
    } catch {
      this.close();
    }
  }

  /** The listener also gets what was held for it, right after this call. */
  onMessage(listener: MessageListener): void {
    this.#onMessage.push(listener);
    if (this.#held.length === 0 || this.#isHandingOver) return;
    this.#isHandingOver = true;
    queueMicrotask(() => {
      this.#isHandingOver = false;
      for (const message of this.#held.splice(0)) if (!this.closed) this.#deliver(message);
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
    else if (isHeard) this.#deliver(message.json);
    else this.#held.push(message.json);
  }

  close(): void {
    if (this.closed) return;
    this.wire.close(1000, 'bye');
    this.#end(1000, 'bye');
  }

  /** Nothing for a frame that was replayed, sent out of order, or made by anybody but the peer. */
  #open(frame: Uint8Array): { json: unknown } | undefined {
    if (frame.length < minFrameBytes || frame.length > maxFrameBytes) return undefined;
    const counter = Buffer.from(frame.buffer, frame.byteOffset, counterSize).readBigUInt64BE();
    if (counter <= this.#received) return undefined;
    this.#received = counter;
    const plain = openAt(this.keys.receive, counter, frame.subarray(counterSize));
    return plain && attempt(() => ({ json: messageFrom(plain, this.maxValues) }));
  }

  #deliver(message: unknown): void {
    // What a peer sends must never end the runtime, whatever a listener makes of it.
    for (const listener of [...this.#onMessage]) attempt(() => listener(message));
  }

  #end(code: number, reason: unknown): void {
    if (this.closed) return;
    this.closed = true;
    this.#held = [];
    for (const listener of this.#onClose) listener(code, reason);
  }
}
