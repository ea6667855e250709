import { attempt } from '../../../common/attempt.ts';

/** The picture without what cameras and programs write beside it: places, names, previews. Nothing for a broken one. */
export function pictureAlone(bytes: Buffer, mime: 'image/jpeg' | 'image/webp'): Buffer | undefined {
  return attempt(() => (mime === 'image/jpeg' ? jpegAlone(bytes) : webpAlone(bytes)));
}

const endOfImage = 0xd9;
const startOfScan = 0xda;
const adobeColours = 0xee;
const comment = 0xfe;

function jpegAlone(bytes: Buffer): Buffer | undefined {
  const kept = [bytes.subarray(0, 2)];
  for (let at = 2; at < bytes.length && bytes[at + 1] !== endOfImage; ) {
    if (bytes[at] !== 0xff) return undefined;
    const marker = bytes.readUInt8(at + 1);
    const headEnd = at + 2 + bytes.readUInt16BE(at + 2);
    const end = marker === startOfScan ? scanEnd(bytes, headEnd) : headEnd;
    const isNote = (marker >> 4 === 0xe && marker !== adobeColours) || marker === comment;
    if (!isNote) kept.push(bytes.subarray(at, end));
    at = end;
  }
  return Buffer.concat([...kept, Buffer.of(0xff, endOfImage)]);
}

/** Where the next marker stands that is no part of the compressed picture. */
function scanEnd(bytes: Buffer, start: number): number {
  for (let at = bytes.indexOf(0xff, start); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const next = bytes[at + 1] ?? 0;
    const isRestart = next >= 0xd0 && next <= 0xd7;
    if (next !== 0 && next !== 0xff && !isRestart) return at;
  }
  return bytes.length;
}

const webpPicture = ['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ANMF'];
/** Say that a colour profile, EXIF or XMP follows. */
const noteFlags = 0x2c;

function webpAlone(bytes: Buffer): Buffer {
  const chunks: Buffer[] = [];
  for (let at = 12; at + 8 <= bytes.length; ) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const chunk = Buffer.from(bytes.subarray(at, at + 8 + size + (size % 2)));
    if (name === 'VP8X') chunk.writeUInt8(chunk.readUInt8(8) & ~noteFlags, 8);
    if (webpPicture.includes(name)) chunks.push(chunk);
    at += chunk.length;
  }
  const picture = Buffer.concat([Buffer.from('RIFF....WEBP'), ...chunks]);
  picture.writeUInt32LE(picture.length - 8, 4);
  return picture;
}
