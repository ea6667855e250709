import { createHash } from 'node:crypto';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { LinkChannel } from '../link/link-channel.ts';

const opcodes = { text: 1, close: 8, ping: 9, pong: 10 } as const;

const acceptGuid = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
const finished = 0x80;
const masked = 0x80;
const length16 = 126;
const length64 = 127;

interface Options {
  /** The version of the app on this PC. */
  app?: string;
  /** Where the person finds the phone app. */
  page?: string;
  idleMs?: number;
}

interface Stream {
  head: Buffer;
  /** What came since the page's WebSocket opened and is not read yet. */
  socket?: Buffer;
}

const maxStreams = 4;
const maxHeadBytes = 32 * 1024;
const maxSocketBytes = 64 * 1024;
/** In one message; an app's page sends one or two. */
const maxFrames = 64;
const normalClosure = Buffer.from([0x03, 0xe8]);
const tooOld = { version: '0.0.0', deviceName: 'this phone (app too old for this PC)' };

/**
 * Old phone apps carry their page's own traffic inside the link, as numbered streams. Each stream gets one answer: that
 * the app has to be updated.
 */
export function serveOutdatedPhone(channel: LinkChannel, options: Options): void {
  new OutdatedPhone(channel, options);
}

class OutdatedPhone {
  readonly #streams = new Map<number, Stream>();
  #idle: unknown;

  constructor(
    private readonly channel: LinkChannel,
    private readonly options: Options,
  ) {
    channel.onMessage((message) => this.#receive(message));
    channel.onClose(() => {
      unrefTimers.clear(this.#idle);
      this.#streams.clear();
    });
    this.#waitIdle();
  }

  #receive(message: unknown): void {
    if (!isPlainObject(message)) return;
    const { t, s, b } = message;
    if (typeof s !== 'number' || !Number.isSafeInteger(s) || s < 0) return;
    const stream = this.#streams.get(s);
    if (t === 'o') this.#open(s);
    else if (t === 'e') this.#forget(s);
    else if (t === 'd' && stream && typeof b === 'string') {
      const bytes = Buffer.from(b, 'base64');
      this.#send({ t: 'a', s, n: bytes.length });
      if (stream.socket) this.#readSocket(s, stream, bytes);
      else this.#readHead(s, stream, bytes);
    }
  }

  #open(s: number): void {
    if (this.#streams.has(s) || this.#streams.size >= maxStreams) {
      this.#send({ t: 'e', s });
      return;
    }
    this.#streams.set(s, { head: Buffer.alloc(0) });
    unrefTimers.clear(this.#idle);
  }

  #readHead(s: number, stream: Stream, bytes: Buffer): void {
    stream.head = Buffer.concat([stream.head, bytes]);
    const end = stream.head.indexOf('\r\n\r\n');
    const size = end < 0 ? stream.head.length : end + 4;
    if (end < 0 && size <= maxHeadBytes) return;
    const isRead = size <= maxHeadBytes;
    const key = isRead ? upgradeKey(stream.head.toString('latin1', 0, end)) : undefined;
    if (!key) {
      if (isRead) this.#write(s, this.#notice());
      this.#end(s);
      return;
    }
    const answer = ['HTTP/1.1 101 Switching Protocols', 'Upgrade: websocket', 'Connection: Upgrade'];
    this.#write(s, `${[...answer, `Sec-WebSocket-Accept: ${wsAccept(key)}`].join('\r\n')}\r\n\r\n`);
    stream.socket = Buffer.alloc(0);
    this.#readSocket(s, stream, stream.head.subarray(size));
  }

  #readSocket(s: number, stream: Stream, bytes: Buffer): void {
    let rest = Buffer.concat([stream.socket ?? Buffer.alloc(0), bytes]);
    for (let count = 0; count < maxFrames && rest.length <= maxSocketBytes; count++) {
      const frame = readWsFrame(rest);
      if (frame === 'incomplete') {
        stream.socket = rest;
        return;
      }
      if (frame === 'refused') break;
      rest = rest.subarray(frame.size);
      const asked = frame.opcode === opcodes.text ? tryParseJson(frame.payload.toString()) : undefined;
      const isInfo = isPlainObject(asked) && typeof asked.id === 'number' && asked.method === 'system.info';
      if (frame.opcode === opcodes.ping) this.#write(s, wsFrame(opcodes.pong, frame.payload));
      if (isInfo) this.#write(s, wsFrame(opcodes.text, Buffer.from(JSON.stringify({ id: asked.id, result: tooOld }))));
      if (isInfo || frame.opcode === opcodes.close) {
        this.#write(s, wsFrame(opcodes.close, normalClosure));
        break;
      }
    }
    this.#end(s);
  }

  #notice(): string {
    const { app, page } = this.options;
    const version = app ? ` (Tamsel ${app})` : '';
    const where = `the Update bar at the top of the app${page ? `, or ${page}` : ''}`;
    const body = `This Tamsel app is older than your PC${version}. Update the app: ${where}.`;
    return [
      'HTTP/1.1 426 Upgrade Required',
      'Content-Type: text/plain; charset=utf-8',
      `Content-Length: ${Buffer.byteLength(body)}`,
      'Cache-Control: no-store',
      'Connection: close',
      '',
      body,
    ].join('\r\n');
  }

  #write(s: number, data: string | Buffer): void {
    this.#send({ t: 'd', s, b: Buffer.from(data as string).toString('base64') });
  }

  #end(s: number): void {
    this.#forget(s);
    this.#send({ t: 'e', s });
  }

  #forget(s: number): void {
    if (this.#streams.delete(s) && this.#streams.size === 0) this.#waitIdle();
  }

  #send(message: object): void {
    if (!this.channel.closed) this.channel.send(message);
  }

  #waitIdle(): void {
    unrefTimers.clear(this.#idle);
    if (!this.channel.closed)
      this.#idle = unrefTimers.set(() => this.channel.close(), this.options.idleMs ?? 2 * minuteMs);
  }
}

function wsAccept(key: string): string {
  return createHash('sha1')
    .update(key + acceptGuid)
    .digest('base64');
}

/** The frame at the front of the bytes. */
function readWsFrame(bytes: Buffer): WsFrame | 'incomplete' | 'refused' {
  const [first, second] = bytes;
  if (first === undefined || second === undefined) return 'incomplete';
  const short = second & 0x7f;
  if (short === length64) return 'refused';
  if (short === length16 && bytes.length < 4) return 'incomplete';
  const length = short === length16 ? bytes.readUInt16BE(2) : short;
  const maskAt = short === length16 ? 4 : 2;
  const start = maskAt + (second & masked ? 4 : 0);
  const size = start + length;
  if (bytes.length < size) return 'incomplete';
  const payload = bytes.subarray(start, size);
  const mask = bytes.subarray(maskAt, start);
  const unmasked = payload.map((byte, at) => byte ^ (mask[at % 4] ?? 0));
  return { opcode: first & 0x0f, payload: Buffer.from(unmasked), size };
}

function wsFrame(opcode: number, payload: Uint8Array): Buffer {
  const { length } = payload;
  const head = length < length16 ? [length] : [length16, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([finished | opcode, ...head]), payload]);
}

// As much of the WebSocket protocol as an old phone app's page needs to hear that it is too old.

interface WsFrame {
  opcode: number;
  payload: Buffer;
  /** How many bytes it took. */
  size: number;
}

/** Of a request for the page's WebSocket. */
function upgradeKey(head: string): string | undefined {
  const [first = '', ...lines] = head.split('\r\n');
  const headers = new Map<string, string>();
  for (const line of lines) {
    const colon = line.indexOf(':');
    const name = line.slice(0, colon).trim().toLowerCase();
    if (colon >= 0 && !headers.has(name)) headers.set(name, line.slice(colon + 1).trim());
  }
  const isUpgrade =
    /^GET \/ws(\?\S*)? HTTP\/1\.1$/.test(first) && headers.get('upgrade')?.toLowerCase() === 'websocket';
  return isUpgrade ? headers.get('sec-websocket-key') : undefined;
}
