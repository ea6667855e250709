import type { Region } from '../../common/media/media-ref.ts';
import { nextRound } from '../next-round.ts';

const rowsPerRound = 32;

/** Row after row, with 3 bytes (RGB) or 4 (RGBA) for each pixel. */
export interface Pixels {
  width: number;
  height: number;
  channels: number;
  pixels: Buffer;
}

/** A large picture takes a second, so other work gets its turns meanwhile. */
export async function eachRow(height: number, work: (row: number) => void): Promise<void> {
  const step = Math.max(rowsPerRound, Math.ceil(height / 1000));
  for (let row = 0; row < height; row++) {
    if (row % step === step - 1) await nextRound();
    work(row);
  }
}

/** Each new pixel is the mean of those it covers; what is transparent lies on white. */
export async function downscaleRgb(image: Pixels, width: number, height: number): Promise<Pixels> {
  const { pixels: source, channels } = image;
  const pixels = Buffer.alloc(width * height * 3);
  const columns = Array.from({ length: width }, (_, x) => covered(x, width, image.width));
  await eachRow(height, (y) => {
    const [top, bottom] = covered(y, height, image.height);
    for (const [x, [left, right]] of columns.entries()) {
      for (let channel = 0; channel < 3; channel++) {
        let ink = 0;
        for (let row = top; row < bottom; row++) {
          const end = (row * image.width + right) * channels;
          for (let at = (row * image.width + left) * channels; at < end; at += channels) {
            ink += (255 - (source[at + channel] ?? 0)) * (channels === 4 ? (source[at + 3] ?? 0) / 255 : 1);
          }
        }
        pixels[(y * width + x) * 3 + channel] = Math.round(255 - ink / ((bottom - top) * (right - left)));
      }
    }
  });
  return { width, height, channels: 3, pixels };
}

/** The pixels that the region touches; at least one. */
export function cropPixels(image: Pixels, region: Region): Pixels {
  const touched = (start: number, length: number, size: number) => {
    const first = Math.min(size - 1, Math.max(0, Math.floor(start * size)));
    return [first, Math.min(size, Math.max(first + 1, Math.ceil((start + length) * size))) - first] as const;
  };
  const { channels } = image;
  const [left, width] = touched(region.x, region.width, image.width);
  const [top, height] = touched(region.y, region.height, image.height);
  const rows = Array.from({ length: height }, (_, row) => {
    const start = ((top + row) * image.width + left) * channels;
    return image.pixels.subarray(start, start + width * channels);
  });
  return { width, height, channels, pixels: Buffer.concat(rows) };
}

function covered(index: number, count: number, sourceCount: number): [number, number] {
  const start = Math.floor((index * sourceCount) / count);
  return [start, Math.max(start + 1, Math.floor(((index + 1) * sourceCount) / count))];
}
