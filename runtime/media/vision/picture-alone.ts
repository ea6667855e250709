import { attempt } from '../../../common/attempt.ts';
import { pngChunk } from '../../../machine/png/png-codec.ts';

const strippers: Readonly<Record<string, (bytes: Buffer, colours?: boolean) => Buffer | undefined>> = {
  'image/jpeg': jpegAlone,
  'image/webp': webpAlone,
  'image/png': pngAlone,
};

/** The picture without what cameras and programs write beside it: places, names, previews. Nothing for a broken one. */
export function pictureAlone(bytes: Buffer, mime: 'image/jpeg' | 'image/webp'): Buffer | undefined {
  return attempt(() => strippers[mime]?.(bytes));
}

/** Whether it can be taken out of a picture of that type. */
export function mayHaveMetadata(mime: string): boolean {
  return mime in strippers;
}

/** The bytes as they may leave the PCs of their owner: a photo's place and maker stay behind, its colours go along. */
export function withoutMetadata(bytes: Buffer, mime: string): Buffer {
  if (!metadataMarks.some((mark) => bytes.includes(mark))) return bytes;
  const alone = attempt(() => strippers[mime]?.(bytes, true));
  return !alone || alone.equals(bytes) ? bytes : alone;
}

const exifMark = 'Exif\0\0';
const metadataMarks = [exifMark, 'EXIF', 'ns.adobe.com', 'Photoshop 3.0', 'eXIf', 'tEXt', 'zTXt', 'iTXt'];
const colourMark = 'ICC_PROFILE\0';
const endOfImage = 0xd9;
const startOfScan = 0xda;
const adobeColours = 0xee;
const comment = 0xfe;

function jpegAlone(bytes: Buffer, colours = false): Buffer | undefined {
  const kept = [bytes.subarray(0, 2)];
  for (let at = 2; at < bytes.length && bytes[at + 1] !== endOfImage; ) {
    if (bytes[at] !== 0xff) return undefined;
    if (bytes[at + 1] === 0xff) {
      at++;
      continue;
    }
    const marker = bytes.readUInt8(at + 1);
    const headEnd = at + 2 + bytes.readUInt16BE(at + 2);
    const end = marker === startOfScan ? scanEnd(bytes, headEnd) : headEnd;
    const isMetadata = (marker >> 4 === 0xe && marker !== adobeColours) || marker === comment;
    const metadata = bytes.subarray(at + 4, end);
    if (!isMetadata || (colours && startsWith(metadata, colourMark))) kept.push(bytes.subarray(at, end));
    else if (startsWith(metadata, exifMark)) {
      const upright = uprightMetadata(metadata.subarray(exifMark.length));
      if (upright) kept.push(Buffer.of(0xff, 0xe1, 0, 34), Buffer.from(exifMark, 'latin1'), upright);
    }
    at = end;
  }
  return Buffer.concat([...kept, Buffer.of(0xff, endOfImage)]);
}

function startsWith(bytes: Buffer, mark: string): boolean {
  return bytes.toString('latin1', 0, mark.length) === mark;
}

/** How the camera was held: without it, the picture would lie on its side. */
function uprightMetadata(tiff: Buffer): Buffer | undefined {
  const isLittle = startsWith(tiff, 'II');
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const turned = attempt(() => {
    const list = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
    const places = Array.from({ length: short(list) }, (_, n) => list + 2 + n * 12);
    const place = places.find((at) => short(at) === orientation);
    return place === undefined ? 1 : short(place + 8);
  });
  if (!turned || turned < 2 || turned > 8) return undefined;
  const entry = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, turned, 0, 0];
  return Buffer.concat([Buffer.from('MM\0*', 'latin1'), Buffer.from([0, 0, 0, 8, 0, 1, ...entry, 0, 0, 0, 0])]);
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
/** The bits of VP8X that say what follows. */
const [hasColours, hasExif, hasXmp] = [0x20, 0x08, 0x04];

function webpAlone(bytes: Buffer, colours = false): Buffer {
  const chunks: Buffer[] = [];
  let flags = 0;
  for (let at = 12; at + 8 <= bytes.length; ) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const chunk = Buffer.from(bytes.subarray(at, at + 8 + size + (size % 2)));
    const metadata = chunk.subarray(8, 8 + size);
    const upright =
      name === 'EXIF' ? uprightMetadata(startsWith(metadata, exifMark) ? metadata.subarray(6) : metadata) : undefined;
    if (webpPicture.includes(name)) chunks.push(chunk);
    if (colours && name === 'ICCP') {
      flags |= hasColours;
      chunks.push(chunk);
    }
    if (upright) {
      flags |= hasExif;
      chunks.push(Buffer.from(`EXIF${String.fromCharCode(upright.length)}\0\0\0`, 'latin1'), upright);
    }
    at += chunk.length;
  }
  const features = chunks.find((chunk) => startsWith(chunk, 'VP8X'));
  features?.writeUInt8((features.readUInt8(8) & ~(hasColours | hasExif | hasXmp)) | flags, 8);
  const picture = Buffer.concat([Buffer.from('RIFF....WEBP'), ...chunks]);
  picture.writeUInt32LE(picture.length - 8, 4);
  return picture;
}

const pngNotes = ['tEXt', 'zTXt', 'iTXt', 'tIME', 'eXIf'];

function pngAlone(bytes: Buffer): Buffer {
  const kept = [bytes.subarray(0, 8)];
  for (let at = 8; at + 12 <= bytes.length; ) {
    const end = at + 12 + bytes.readUInt32BE(at);
    const name = bytes.toString('latin1', at + 4, at + 8);
    const upright = name === 'eXIf' ? uprightMetadata(bytes.subarray(at + 8, end - 4)) : undefined;
    if (!pngNotes.includes(name)) kept.push(bytes.subarray(at, end));
    if (upright) kept.push(pngChunk('eXIf', upright));
    // Whatever follows the picture is no part of it.
    if (name === 'IEND') break;
    at = end;
  }
  return Buffer.concat(kept);
}
