import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import type { WebSocket } from 'ws';
import { errorText } from '../../../../common/errors.ts';
import { InOrder } from '../../../../common/in-order.ts';
import type { RpcEvent, RpcFrame } from '../../../../common/rpc.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import type { Log } from '../../../../machine/log/log.ts';
import { fewValues, hasMoreValues } from '../../../net/incoming/json-values.ts';
import { BaseConnection } from '../../rpc/rpc-connection.ts';
import { encodeOnce } from '../encode-once.ts';
import { maxUnsentBytes } from '../limits.ts';
import type { PageLine } from './page-line.ts';

const largeFrameBytes = mebibyte;
/** Below this, compressing saves too little to be worth its time. */
const minGzipBytes = 16 * 1024;
/** Room for a file piece in answer to each of the requests a client may have in flight. */
const maxLargeUnsentBytes = 96 * mebibyte;

const eventBytes = encodeOnce((frame) => JSON.stringify(frame));
const gzipInThread = promisify<Buffer, Buffer>(gzip);

interface SocketUse {
  view(frame: RpcEvent): RpcEvent;
  /** Hears of every event right before it is sent. */
  noteSent?(frame: RpcEvent): void;
  /** Seals every frame. */
  line?: PageLine;
}

interface EncodedFrame {
  bytes: Buffer;
  /** Before it was compressed. */
  length: number;
  event?: RpcEvent;
}

/** A proven socket as a connection of the hub. Sending never waits: a reader that falls behind is cut off. */
export class SocketConnection extends BaseConnection {
  /** Counted apart, so that one big reply does not make a slow reader. */
  #largeUnsent = 0;
  /** What stands behind a list that is being compressed, and that list. */
  #heldBack = 0;
  readonly #frames = new InOrder<EncodedFrame>((frame) => this.#pass(frame));

  constructor(
    private readonly socket: WebSocket,
    private readonly log: Log,
    private readonly use: SocketUse,
  ) {
    super();
    socket.on('message', (data) => this.#receive(data as Buffer));
    socket.once('close', () => this.ended());
  }

  send(frame: RpcFrame, isLongList = false): void {
    const bytes = this.#keepsUp() && this.#encode(frame);
    if (!bytes) return;
    const encoded = { bytes, length: bytes.length, event: 'event' in frame ? frame : undefined };
    const isGzipped = isLongList && this.use.line?.readsGzip && bytes.length >= minGzipBytes;
    this.#heldBack += bytes.length;
    this.#frames.add(isGzipped ? withGzip(encoded) : encoded);
  }

  #pass(frame: EncodedFrame): void {
    this.#heldBack -= frame.length;
    if (!this.#open) return;
    try {
      this.#sendNow(frame);
    } catch (error) {
      this.log.error('rpc frame could not be sent', { error: errorText(error) });
      this.socket.terminate();
    }
  }

  #sendNow({ bytes, event }: EncodedFrame): void {
    const { line, noteSent } = this.use;
    if (event) noteSent?.(event);
    const [sent, options] = [line?.seal(bytes) ?? bytes, { binary: line !== undefined }];
    if (bytes.length < largeFrameBytes) {
      this.socket.send(sent, options);
      return;
    }
    this.#largeUnsent += bytes.length;
    this.socket.send(sent, options, () => {
      this.#largeUnsent -= bytes.length;
    });
  }

  close(): void {
    this.socket.close(1000, 'bye');
  }

  get #open(): boolean {
    return this.socket.readyState === this.socket.OPEN;
  }

  /** A socket that was told to close can go on sending for a while; none of that is run. */
  #receive(data: Buffer): void {
    try {
      if (!this.#open) return;
      const text = this.use.line ? this.use.line.open(data) : String(data);
      if (text === undefined) this.socket.close(4401, 'unauthorized');
      else if (text.length > fewValues && hasMoreValues(Buffer.from(text), () => fewValues))
        this.socket.close(1009, 'too many values');
      else this.deliver(text);
    } catch (error) {
      this.log.error('rpc message listener failed', { error: errorText(error) });
    }
  }

  #keepsUp(): boolean {
    if (!this.#open) return false;
    const buffered = this.socket.bufferedAmount;
    const large = this.#largeUnsent + this.#heldBack;
    if (buffered - this.#largeUnsent <= maxUnsentBytes && large <= maxLargeUnsentBytes) return true;
    this.log.warn('dropping slow client connection', { buffered });
    this.socket.close(4429, 'too slow');
    this.ended();
    return false;
  }

  #encode(frame: RpcFrame): Buffer | undefined {
    try {
      return 'event' in frame ? eventBytes(this.use.view(frame)) : Buffer.from(JSON.stringify(frame));
    } catch (error) {
      this.log.error('rpc frame could not be encoded', { error: errorText(error) });
      return undefined;
    }
  }
}

/** Without memory for it, the frame goes as it is. */
async function withGzip(frame: EncodedFrame): Promise<EncodedFrame> {
  return { ...frame, bytes: await gzipInThread(frame.bytes).catch(() => frame.bytes) };
}
