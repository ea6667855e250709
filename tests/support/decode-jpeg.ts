import { createRequire } from 'node:module';
import type { Pixels } from '../../machine/png/pixels.ts';

interface Decoder {
  jpegjs: { decode(data: Buffer, options: { useTArray: true }): { width: number; height: number; data: Uint8Array } };
}

/** By the decoder that the browser's driver brings along. */
export function decodeJpeg(data: Buffer): Pixels {
  const { jpegjs } = createRequire(import.meta.url)('playwright-core/lib/utilsBundle') as Decoder;
  const { width, height, data: pixels } = jpegjs.decode(data, { useTArray: true });
  return { width, height, channels: 4, pixels: Buffer.from(pixels) };
}
