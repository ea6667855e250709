import { readFile } from 'node:fs/promises';
import type { Pixels } from '../../../../../machine/png/pixels.ts';
import { decodePng } from '../../../../../machine/png/png-codec.ts';

/** Width, height, and 4 bytes a pixel: how solid it is, red, green, blue. */
export type TrayPicture = [number, number, Buffer];

/** For screens of one, one and a half and two pixels to a point. */
const sides = [22, 33, 44];

const made = new Map<string, Promise<TrayPicture[]>>();

/** The window and the tray show the same icon, and making it small takes a while. */
export function trayPictures(icon: string): Promise<TrayPicture[]> {
  const pictures = made.get(icon) ?? makePictures(icon);
  made.set(icon, pictures);
  return pictures;
}

async function makePictures(icon: string): Promise<TrayPicture[]> {
  const image = await decodePng(await readFile(icon));
  return image ? sides.map((side) => [side, side, shrink(image, side)]) : [];
}

/** Each new pixel is the mean of those it covers, and what is transparent stays so. */
function shrink({ pixels, width, height, channels }: Pixels, side: number): Buffer {
  const small = Buffer.alloc(side * side * 4);
  const edge = (at: number, length: number) => Math.floor((at * length) / side);
  for (let at = 0; at < side * side; at++) {
    const [x, y] = [at % side, Math.floor(at / side)];
    const sums = [0, 0, 0, 0];
    let count = 0;
    for (let row = edge(y, height); row < edge(y + 1, height); row++) {
      for (let column = edge(x, width); column < edge(x + 1, width); column++, count++) {
        const from = (row * width + column) * channels;
        const solid = channels === 4 ? (pixels[from + 3] ?? 0) : 255;
        sums[0] = (sums[0] ?? 0) + solid;
        for (const color of [0, 1, 2]) sums[color + 1] = (sums[color + 1] ?? 0) + solid * (pixels[from + color] ?? 0);
      }
    }
    const [solid = 0, ...colors] = sums;
    small[at * 4] = count > 0 ? solid / count : 0;
    for (const [color, sum] of colors.entries()) small[at * 4 + color + 1] = solid > 0 ? sum / solid : 0;
  }
  return small;
}
