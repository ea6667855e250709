import { attempt } from '../../common/attempt.ts';
import { hasMark } from './byte-marks.ts';

export interface ImageSize {
  width: number;
  height: number;
}

const sizeReaders = new Map<string, (head: Buffer) => ImageSize | undefined>([
  ['image/png', (head) => ({ width: head.readUInt32BE(16), height: head.readUInt32BE(20) })],
  ['image/gif', (head) => ({ width: head.readUInt16LE(6), height: head.readUInt16LE(8) })],
  ['image/webp', webpSize],
  ['image/jpeg', jpegSize],
]);

export function hasImageSize(mime: string): boolean {
  return sizeReaders.has(mime);
}

/** Nothing for another type, and for a head that ends too soon. */
export function imageSize(head: Buffer, mime: string): ImageSize | undefined {
  return attempt(() => sizeReaders.get(mime)?.(head));
}

function webpSize(head: Buffer): ImageSize | undefined {
  if (hasMark(head, 'VP8X', 12)) return { width: head.readUIntLE(24, 3) + 1, height: head.readUIntLE(27, 3) + 1 };
  if (hasMark(head, 'VP8 ', 12))
    return { width: head.readUInt16LE(26) & 0x3fff, height: head.readUInt16LE(28) & 0x3fff };
  if (!hasMark(head, 'VP8L', 12)) return undefined;
  const bits = head.readUInt32LE(21);
  return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 };
}

function jpegSize(head: Buffer): ImageSize | undefined {
  for (let at = 2; at + 9 < head.length; ) {
    const marker = head.readUInt8(at + 1);
    if (head[at] !== 0xff || marker === 0xff) at++;
    else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) at += 2;
    else if (startsFrame(marker)) return { width: head.readUInt16BE(at + 7), height: head.readUInt16BE(at + 5) };
    else at += 2 + head.readUInt16BE(at + 2);
  }
  return undefined;
}

function startsFrame(marker: number): boolean {
  return marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker);
}
