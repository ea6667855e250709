import { OstrelError } from '../../../common/errors.ts';
import type { ImageSize } from '../facts/image-size.ts';
import { downscaleRgb } from '../png/pixels.ts';
import { decodePng, encodePng } from '../png/png-codec.ts';
import { readImageBytes, visionLimits } from './image-info.ts';

const minShrunkPx = 512;

export interface ImageCopy extends ImageSize {
  data: Buffer;
  mime: string;
}

/** A copy that models take. Only PNG can be converted here: all other types are the desktop host's work. */
export async function convertImage(path: string, mime: string): Promise<ImageCopy> {
  const bytes = mime === 'image/png' ? await readImageBytes(path) : undefined;
  const copy = bytes && (await pngFallback(bytes));
  if (!copy) {
    throw new OstrelError(
      'unavailable',
      'converting this image needs the desktop app (this runtime has no media analyzer)',
    );
  }
  return (copy.data.length > visionLimits.passBytes && (await pngFallback(copy.data, shrinkEdge(copy)))) || copy;
}

/** Nothing for a PNG that the own codec does not read. */
export async function pngFallback(bytes: Buffer, maxPx = visionLimits.maxPx): Promise<ImageCopy | undefined> {
  const image = await decodePng(bytes, visionLimits.decodePixels);
  if (!image) return undefined;
  const scale = Math.min(1, maxPx / Math.max(image.width, image.height));
  const fitted = (side: number) => Math.max(1, Math.round(side * scale));
  const [width, height] = [fitted(image.width), fitted(image.height)];
  const data = await encodePng(scale < 1 ? await downscaleRgb(image, width, height) : image);
  return { data, mime: 'image/png', width, height };
}

/** The longest side at which a copy that is too heavy should be light enough. */
function shrinkEdge({ data, width, height }: ImageCopy): number {
  return Math.max(
    minShrunkPx,
    Math.floor(Math.max(width, height) * Math.sqrt(visionLimits.passBytes / data.length) * 0.9),
  );
}
