import { expect, test } from 'vitest';
import { pngChunk } from '../../../machine/png/png-codec.ts';
import { cameraNote, photo, sample } from '../samples.test-support.ts';
import { pictureAlone, withoutMetadata } from './picture-alone.ts';

const note = 'Exif\0\0 at home, by Ada';

test('a JPEG goes without its notes and whatever follows it', () => {
  const plain = sample('picture.jpg');
  const segment = (marker: number) => Buffer.from([0xff, marker, 0, note.length + 2, ...Buffer.from(note)]);
  const noted = [plain.subarray(0, 2), segment(0xe1), segment(0xed), segment(0xfe), plain.subarray(2), segment(0xe1)];
  const alone = pictureAlone(Buffer.concat(noted), 'image/jpeg')!;
  expect(alone.includes('Ada')).toBe(false);
  expect(alone).toEqual(pictureAlone(plain, 'image/jpeg'));
  const tables = plain.indexOf(Buffer.of(0xff, 0xdb));
  expect(alone.subarray(2)).toEqual(plain.subarray(tables));
});

test('a WebP goes without its notes, and no longer announces them', () => {
  const plain = sample('picture.webp');
  const features = (flags: number) => chunk('VP8X', Buffer.of(flags, 0, 0, 0, 47, 0, 0, 31, 0, 0));
  const picture = plain.subarray(12);
  const noted = webpOf(features(0x3c), chunk('ICCP', Buffer.from(note)), picture, chunk('EXIF', Buffer.from(note)));
  expect(pictureAlone(noted, 'image/webp')).toEqual(webpOf(features(0x10), picture));
});

test('a broken JPEG does not go', () => {
  expect(pictureAlone(Buffer.from('\xff\xd8 Ada', 'latin1'), 'image/jpeg')).toBeUndefined();
});

test('a photo stays upright and keeps its colours without its place, in every format', () => {
  const place = '48.2N 16.3E';
  const [note, upright] = [cameraNote(place), Buffer.of(0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6)];
  const [plain, webp, png] = [sample('picture.jpg'), sample('picture.webp'), sample('picture.png')];
  const colours = Buffer.from('ICC_PROFILE\0 wide', 'latin1');
  const segment = Buffer.concat([Buffer.of(0xff, 0xe2, 0, colours.length + 2), colours]);
  const jpeg = photo(place);
  const features = chunk('VP8X', Buffer.of(0x2c, 0, 0, 0, 47, 0, 0, 31, 0, 0));
  const rest = [webp.subarray(12), chunk('ICCP', colours), chunk('EXIF', note), chunk('XMP ', Buffer.from(place))];
  const head = png.subarray(0, 33);
  const notes = [pngChunk('eXIf', note), pngChunk('iCCP', colours), pngChunk('iTXt', Buffer.from(place))];
  const photos: [string, Buffer][] = [
    ['image/jpeg', Buffer.concat([jpeg.subarray(0, 2), segment, jpeg.subarray(2)])],
    ['image/webp', webpOf(features, ...rest)],
    ['image/png', Buffer.concat([head, ...notes, png.subarray(33)])],
  ];
  for (const [mime, bytes] of photos) {
    const left = withoutMetadata(bytes, mime);
    expect(
      [place, upright, colours].map((part) => left.includes(part)),
      mime,
    ).toEqual([false, true, true]);
    // Read once more, it says the same.
    expect(withoutMetadata(left, mime)).toBe(left);
  }
  expect(withoutMetadata(plain, 'image/jpeg')).toBe(plain);
});

function chunk(name: string, data: Buffer): Buffer {
  const size = Buffer.alloc(4);
  size.writeUInt32LE(data.length);
  return Buffer.concat([Buffer.from(name), size, data, Buffer.alloc(data.length % 2)]);
}

function webpOf(...chunks: Buffer[]): Buffer {
  const bytes = Buffer.concat([sample('picture.webp').subarray(0, 12), ...chunks]);
  bytes.writeUInt32LE(bytes.length - 8, 4);
  return bytes;
}
