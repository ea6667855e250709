import type { Pixels } from './pixels.ts';

/** Left, top, width and height. */
type Place = readonly [x: number, y: number, width: number, height: number];

/** What a picture shows: its first point, and how many of its points lie side by side in each pixel. */
interface Shown {
  x: number;
  y: number;
  scale: number;
}

/** Makes these places black. */
export function coverPlaces(picture: Pixels, places: readonly Place[], { x, y, scale }: Shown): void {
  const { width, height, channels, pixels } = picture;
  const black = Buffer.of(0, 0, 0, 255).subarray(0, channels);
  for (const [left, top, wide, high] of places) {
    const first = Math.max(0, Math.floor((left - x) / scale));
    const end = Math.min(width, Math.ceil((left + wide - x) / scale));
    const bottom = Math.min(height, Math.ceil((top + high - y) / scale));
    for (let row = Math.max(0, Math.floor((top - y) / scale)); row < bottom && end > first; row++)
      pixels.fill(black, (row * width + first) * channels, (row * width + end) * channels);
  }
}
