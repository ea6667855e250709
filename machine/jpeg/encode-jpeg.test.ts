import { expect, test } from 'vitest';
import { decodeJpeg } from '../../tests/support/decode-jpeg.ts';
import type { Pixels } from '../png/pixels.ts';
import { encodeJpeg } from './encode-jpeg.ts';

/** Soft colors with a black bar, as of a text. */
function picture(width: number, height: number, channels: number): Pixels {
  const pixels = Buffer.alloc(width * height * channels, 255);
  for (let at = 0; at < width * height; at++) {
    const [x, y] = [at % width, Math.floor(at / width)];
    const isBar = x > 4 && x < 9;
    pixels.set(isBar ? [0, 0, 0] : [(x * 255) / width, (y * 255) / height, 200], at * channels);
  }
  return { width, height, channels, pixels };
}

test.each([
  [64, 48, 3],
  [37, 21, 4],
  [1, 1, 3],
  [500, 3, 3],
])('a picture of %i × %i is read by others as it was', (width, height, channels) => {
  const source = picture(width, height, channels);
  const read = decodeJpeg(encodeJpeg(source, 95));
  expect([read.width, read.height]).toEqual([width, height]);
  let [worst, sum] = [0, 0];
  for (let at = 0; at < width * height; at++) {
    const light = ({ pixels, channels: step }: Pixels) =>
      0.3 * pixels[at * step]! + 0.59 * pixels[at * step + 1]! + 0.11 * pixels[at * step + 2]!;
    const off = Math.abs(light(source) - light(read));
    worst = Math.max(worst, off);
    sum += off;
  }
  expect(sum / (width * height)).toBeLessThan(3);
  expect(worst).toBeLessThan(40);
});

test('less quality makes a smaller file', () => {
  const source = picture(400, 300, 3);
  const sizes = [95, 70, 30].map((quality) => encodeJpeg(source, quality).length);
  expect(sizes).toEqual([...sizes].sort((one, other) => other - one));
  expect(sizes[1]).toBeLessThan(12_000);
});
