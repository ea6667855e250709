import { expect, test } from 'vitest';
import { sample } from '../../media/samples.test-support.ts';
import { pictureAlone } from './picture-alone.ts';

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
  const chunk = (name: string, data: Buffer) => {
    const size = Buffer.alloc(4);
    size.writeUInt32LE(data.length);
    return Buffer.concat([Buffer.from(name), size, data, Buffer.alloc(data.length % 2)]);
  };
  const plain = sample('picture.webp');
  const features = (flags: number) => chunk('VP8X', Buffer.of(flags, 0, 0, 0, 47, 0, 0, 31, 0, 0));
  const file = (...chunks: Buffer[]) => {
    const bytes = Buffer.concat([plain.subarray(0, 12), ...chunks]);
    bytes.writeUInt32LE(bytes.length - 8, 4);
    return bytes;
  };
  const picture = plain.subarray(12);
  const noted = file(features(0x3c), chunk('ICCP', Buffer.from(note)), picture, chunk('EXIF', Buffer.from(note)));
  expect(pictureAlone(noted, 'image/webp')).toEqual(file(features(0x10), picture));
});

test('a broken JPEG does not go', () => {
  expect(pictureAlone(Buffer.from('\xff\xd8 Ada', 'latin1'), 'image/jpeg')).toBeUndefined();
});
