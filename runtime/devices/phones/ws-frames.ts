// As much of the WebSocket protocol as an old phone app's page needs to hear that it is too old.
import { createHash } from 'node:crypto';

export const opcodes = { text: 1, close: 8, ping: 9, pong: 10 } as const;

interface WsFrame {
  opcode: number;
  payload: Buffer;
  /** How many bytes it took. */
  size: number;
}

const acceptGuid = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
const finished = 0x80;
const masked = 0x80;
const length16 = 126;
const length64 = 127;

export function wsAccept(key: string): string {
  return createHash('sha1')
    .update(key + acceptGuid)
    .digest('base64');
}

/** The frame at the front of the bytes. */
export function readWsFrame(bytes: Buffer): WsFrame | 'incomplete' | 'refused' {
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

export function wsFrame(opcode: number, payload: Uint8Array): Buffer {
  const { length } = payload;
  const head = length < length16 ? [length] : [length16, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([finished | opcode, ...head]), payload]);
}
