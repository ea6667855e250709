import { clamp } from '../../../../common/clamp.ts';

/** A part of a picture, in fractions of its sides. */
export interface Region {
  x: number;
  y: number;
  width: number;
  height: number;
}

interface Point {
  x: number;
  y: number;
}

const least = 0.01;

export function regionBetween(one: Point, other: Point): Region {
  const [left, right] = [clamp(one.x, 0, 1), clamp(other.x, 0, 1)].sort((a, b) => a - b) as [number, number];
  const [top, bottom] = [clamp(one.y, 0, 1), clamp(other.y, 0, 1)].sort((a, b) => a - b) as [number, number];
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** A press that hardly moved marks nothing. */
export function isLargeEnough({ width, height }: Region): boolean {
  return width >= least && height >= least;
}

/** In whole points of a picture of this size, and never empty. */
export function pixelsOf(region: Region, width: number, height: number): Region {
  const x = Math.min(width - 1, Math.floor(region.x * width));
  const y = Math.min(height - 1, Math.floor(region.y * height));
  return {
    x,
    y,
    width: clamp(Math.round(region.width * width), 1, width - x),
    height: clamp(Math.round(region.height * height), 1, height - y),
  };
}

export async function cutRegion(image: HTMLImageElement, region: Region): Promise<Blob> {
  const { x, y, width, height } = pixelsOf(region, image.naturalWidth, image.naturalHeight);
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')?.drawImage(image, x, y, width, height, 0, 0, width, height);
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!png) throw new Error('The region could not be cut out.');
  return png;
}
