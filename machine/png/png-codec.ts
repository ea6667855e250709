import { promisify } from 'node:util';
import { crc32, deflate, inflate } from 'node:zlib';
import { hasMark } from '../files/byte-marks.ts';
import type { Pixels } from './pixels.ts';
import { eachRow } from './pixels.ts';

const signature = '\x89PNG\r\n\x1a\n';
const channelsOfColourType: Record<number, number> = { 2: 3, 6: 4 };
const subFilter = 1;
/** The work is shared out by rows: a picture of one endless row or column would hold everything else up. */
const maxSide = 65_535;

export function pngSize(bytes: Buffer): { width: number; height: number } | undefined {
  const isPng = bytes.length > 24 && hasMark(bytes, signature);
  return isPng ? { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) } : undefined;
}

/** Reads 8-bit RGB and RGBA without interlacing. Nothing for any other PNG, a damaged one or one with too many pixels. */
export async function decodePng(bytes: Buffer, maxPixels = 40_000_000): Promise<Pixels | undefined> {
  if (!hasMark(bytes, signature) || !hasMark(bytes, 'IHDR', 12) || bytes.length < 33) return undefined;
  const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  const channels = channelsOfColourType[bytes.readUInt8(25)];
  const isPlain = bytes[24] === 8 && bytes[28] === 0;
  const fits = width * height > 0 && width * height <= maxPixels && Math.max(width, height) <= maxSide;
  if (!channels || !isPlain || !fits) return undefined;

  const stride = width * channels;
  const length = height * (stride + 1);
  const rows = await promisify(inflate)(imageData(bytes), { maxOutputLength: length + 1024 }).catch(() => undefined);
  if (!rows || rows.length < length) return undefined;
  const pixels = Buffer.alloc(height * stride);
  let damaged = false;
  await eachRow(height, (y) => {
    const filter = rows.readUInt8(y * (stride + 1));
    damaged ||= filter > 4;
    for (let x = 0, at = y * stride; x < stride && !damaged; x++, at++) {
      const left = x < channels ? 0 : (pixels[at - channels] ?? 0);
      const above = y === 0 ? 0 : (pixels[at - stride] ?? 0);
      const corner = x < channels || y === 0 ? 0 : (pixels[at - stride - channels] ?? 0);
      pixels[at] = (rows[at + y + 1] ?? 0) + predicted(filter, left, above, corner);
    }
  });
  return damaged ? undefined : { width, height, channels, pixels };
}

export async function encodePng({ width, height, channels, pixels }: Pixels): Promise<Buffer> {
  const stride = width * channels;
  const rows = Buffer.alloc(height * (stride + 1));
  await eachRow(height, (y) => {
    rows[y * (stride + 1)] = subFilter;
    for (let x = 0, at = y * stride; x < stride; x++, at++) {
      rows[at + y + 1] = (pixels[at] ?? 0) - (x < channels ? 0 : (pixels[at - channels] ?? 0));
    }
  });
  return Buffer.concat([
    Buffer.from(signature, 'latin1'),
    pngChunk('IHDR', Buffer.concat([uint32(width), uint32(height), Buffer.of(8, channels === 4 ? 6 : 2, 0, 0, 0)])),
    pngChunk('IDAT', await promisify(deflate)(rows, { level: 6 })),
    pngChunk('IEND', Buffer.alloc(0)),
  ]);
}

function imageData(bytes: Buffer): Buffer {
  const data = Buffer.alloc(bytes.length);
  let length = 0;
  for (let at = signature.length; at + 8 <= bytes.length && !hasMark(bytes, 'IEND', at + 4); ) {
    const end = at + 8 + bytes.readUInt32BE(at);
    if (hasMark(bytes, 'IDAT', at + 4)) length += bytes.copy(data, length, at + 8, Math.min(end, bytes.length));
    at = end + 4;
  }
  return data.subarray(0, length);
}

function predicted(filter: number, left: number, above: number, corner: number): number {
  if (filter < 3) return filter === 0 ? 0 : filter === subFilter ? left : above;
  if (filter === 3) return (left + above) >> 1;
  const fromLeft = Math.abs(above - corner);
  const fromAbove = Math.abs(left - corner);
  const fromCorner = Math.abs(left + above - 2 * corner);
  if (fromLeft <= fromAbove && fromLeft <= fromCorner) return left;
  return fromAbove <= fromCorner ? above : corner;
}

export function pngChunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  return Buffer.concat([uint32(data.length), body, uint32(crc32(body))]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
