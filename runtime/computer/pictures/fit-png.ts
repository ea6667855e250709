import { downscaleRgb } from '../../../machine/png/pixels.ts';
import { decodePng, encodePng, pngSize } from '../../../machine/png/png-codec.ts';

export interface Size {
  width: number;
  height: number;
}

export interface FittedPng extends Size {
  data: Buffer;
  /** Points of the source for each of the result. */
  scale: number;
  srcWidth: number;
  srcHeight: number;
}

/** The same shape with no edge longer than `maxEdge`; never larger. */
export function fitSize({ width, height }: Size, maxEdge: number): Size {
  const scale = Math.min(1, maxEdge / Math.max(width, height, 1));
  const fitted = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: fitted(width), height: fitted(height) };
}

/** A PNG that our codec doesn't read stays as it is. */
export async function fitPng(data: Buffer, maxEdge: number): Promise<FittedPng> {
  const source = pngSize(data) ?? { width: 0, height: 0 };
  const asItIs = { data, ...source, scale: 1, srcWidth: source.width, srcHeight: source.height };
  const size = fitSize(source, maxEdge);
  if (size.width >= source.width && size.height >= source.height) return asItIs;
  const image = await decodePng(data);
  if (!image) return asItIs;
  const small = await downscaleRgb(image, size.width, size.height);
  const scale = Math.max(source.width, source.height) / Math.max(size.width, size.height);
  return { ...asItIs, ...size, data: await encodePng(small), scale };
}
