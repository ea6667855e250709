import { expect, test } from 'vitest';
import { sample } from '../samples.test-support.ts';
import { pictureAlone, withoutNotes } from './picture-alone.ts';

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

test('a photo stays upright without its place', () => {
  const plain = sample('picture.jpg');
  const tiff = (turned: number, place: string) => {
    const list = Buffer.from([0x12, 0x01, 3, 0, 1, 0, 0, 0, turned, 0, 0, 0, 0, 0, 0, 0]);
    return Buffer.concat([Buffer.from('Exif\0\0II*\0\x08\0\0\0\x01\0', 'latin1'), list, Buffer.from(place)]);
  };
  const photo = (note: Buffer) =>
    Buffer.concat([plain.subarray(0, 2), Buffer.of(0xff, 0xe1, 0, note.length + 2), note, plain.subarray(2)]);
  const left = withoutNotes(photo(tiff(6, '48.2N 16.3E')), 'image/jpeg');
  expect(left.includes('48.2N')).toBe(false);
  // Read once more, it says the same.
  expect(withoutNotes(left, 'image/jpeg')).toEqual(left);
  expect(left.indexOf(Buffer.of(0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6))).toBeGreaterThan(0);
  expect(withoutNotes(plain, 'image/jpeg')).toBe(plain);
});
