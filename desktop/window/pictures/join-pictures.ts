import { downscaleRgb, type Pixels } from '../../../machine/png/pixels.ts';
import type { Picture } from '../../platform/services.ts';
import type { Rectangle } from '../../platform/shell.ts';

export interface Part {
  picture: Pixels;
  /** Where it belongs in the whole. */
  place: Rectangle;
}

/** Puts pictures beside each other as their places stand, and black where there is none. */
export async function joinPictures(parts: Part[], width: number, height: number): Promise<Pixels> {
  const pixels = Buffer.alloc(width * height * 3);
  for (const { picture, place } of parts) {
    const part = await downscaleRgb(picture, place.width, place.height);
    const end = Math.min(place.width, width - place.x) * 3;
    for (let row = 0; row < Math.min(place.height, height - place.y); row++) {
      const from = row * place.width * 3;
      part.pixels.copy(pixels, ((row + place.y) * width + place.x) * 3, from, from + end);
    }
  }
  return { width, height, channels: 3, pixels };
}

/** A screen has nothing transparent, whatever its fourth byte says. */
export function asPixels({ pixels, width, height }: Picture): Pixels {
  const opaque = Buffer.from(pixels);
  for (let at = 3; at < opaque.length; at += 4) opaque[at] = 255;
  return { width, height, channels: 4, pixels: opaque };
}
