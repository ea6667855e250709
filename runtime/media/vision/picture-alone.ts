import { attempt } from '../../../common/attempt.ts';

/** The picture without what cameras and programs write beside it: places, names, previews. Nothing for a broken one. */
export function pictureAlone(bytes: Buffer, mime: 'image/jpeg' | 'image/webp'): Buffer | undefined {
  return attempt(() => (mime === 'image/jpeg' ? jpegAlone(bytes) : webpAlone(bytes)));
}

/** The bytes as they may leave the PCs of their owner: a photo's place and maker stay behind. */
export function withoutNotes(bytes: Buffer, mime: string): Buffer {
  const isNoted = noteMarks.some((mark) => bytes.includes(mark));
  const alone = isNoted && (mime === 'image/jpeg' || mime === 'image/webp') ? pictureAlone(bytes, mime) : undefined;
  return alone ?? bytes;
}

const exifMark = 'Exif\0\0';
const noteMarks = [exifMark, 'EXIF', 'ns.adobe.com', 'Photoshop 3.0'];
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
    else kept.push(uprightNote(bytes.subarray(at + 4, end)));
    at = end;
  }
  return Buffer.concat([...kept, Buffer.of(0xff, endOfImage)]);
}

/** Of a note, how the camera was held: without that, the picture would lie on its side. */
function uprightNote(note: Buffer): Buffer {
  const none = Buffer.alloc(0);
  if (!note.toString('latin1', 0, exifMark.length).startsWith(exifMark)) return none;
  const tiff = note.subarray(exifMark.length);
  const isLittle = tiff.toString('latin1', 0, 2) === 'II';
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const turned = attempt(() => {
    const list = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
    const places = Array.from({ length: short(list) }, (_, n) => list + 2 + n * 12);
    const place = places.find((at) => short(at) === orientation);
    return place === undefined ? 1 : short(place + 8);
  });
  if (!turned || turned < 2 || turned > 8) return none;
  const entry = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, turned, 0, 0];
  const head = Buffer.from(`${exifMark}MM\0*`, 'latin1');
  return Buffer.concat([Buffer.of(0xff, 0xe1, 0, 34), head, Buffer.from([0, 0, 0, 8, 0, 1, ...entry, 0, 0, 0, 0])]);
}

const orientation = 0x0112;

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
