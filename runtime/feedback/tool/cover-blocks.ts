import type { Pixels } from '../../../machine/png/pixels.ts';

/** A part of an image that is painted black before it leaves the PC. Places and sizes are fractions of the image. */
export interface CoverBlock {
  image: string;
  x: number;
  y: number;
  width: number;
  height: number;
}

const roundingError = 1e-9;

/** What is wrong with the first block that covers nothing of the images. */
export function checkCoverBlocks(blocks: readonly CoverBlock[], images: readonly string[]): string | undefined {
  for (const { image, x, y, width, height } of blocks) {
    if (!images.includes(image)) {
      return `A block names "${image}", which is not among the images I send: its image is "screen", or a fileId or path exactly as I passed it.`;
    }
    const areFractions = [x, y, width, height].every((value) => value >= 0 && value <= 1);
    const isInside = x + width <= 1 + roundingError && y + height <= 1 + roundingError;
    if (!areFractions || !isInside || width === 0 || height === 0) {
      return `The block at ${x},${y} (${width}×${height}) on "${image}" reaches past its image: x, y, width and height are fractions 0..1 of the image, x + width and y + height at most 1.`;
    }
  }
  return undefined;
}

/** Covers every pixel that a block touches. */
export function paintBlocks({ width, height, channels, pixels }: Pixels, blocks: readonly CoverBlock[]): void {
  const black = Buffer.of(0, 0, 0, 255).subarray(0, channels);
  for (const block of blocks) {
    const left = Math.floor(block.x * width);
    const right = Math.min(width, Math.ceil((block.x + block.width) * width));
    const bottom = Math.min(height, Math.ceil((block.y + block.height) * height));
    for (let row = Math.floor(block.y * height); row < bottom; row++) {
      pixels.fill(black, (row * width + left) * channels, (row * width + right) * channels);
    }
  }
}
