import { OstrelError } from '../../../common/errors.ts';
import type { Region } from '../../../common/media/media-ref.ts';
import type { ImageSize } from '../../../machine/files/image-size.ts';
import { cropPixels, downscaleRgb } from '../../../machine/png/pixels.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import type { Services } from '../../services.ts';
import { readImageBytes, visionLimits } from './image-info.ts';

const minShrunkPx = 512;

export interface ImageCopy extends ImageSize {
  data: Uint8Array;
  mime: string;
}

export const needsAnalyzerText = 'converting this image needs the desktop app (this runtime has no media analyzer)';

export interface ImageJob {
  fileId: string;
  mime: string;
  region?: Region;
}

/** A copy that models take, made by the desktop host. Without it only a PNG can be converted. */
export async function convertImage({ host, files }: Services, { fileId, mime, region }: ImageJob): Promise<ImageCopy> {
  let failure = new OstrelError('unavailable', needsAnalyzerText);
  const { media } = host;
  try {
    const cut = region && { region: { x: region.x, y: region.y, w: region.width, h: region.height } };
    const copy = await lightEnough(async (maxPx) => media?.image?.({ fileId, mime, maxPx, ...cut }));
    if (copy) return copy;
  } catch (error) {
    failure = error instanceof OstrelError ? error : new OstrelError('unavailable', 'the image could not be converted');
  }
  const copy = mime === 'image/png' && (await convertPng(await readImageBytes(files.path(fileId)), region));
  if (!copy) throw failure;
  return copy;
}

export function convertPng(bytes: Buffer, region?: Region): Promise<ImageCopy | undefined> {
  return lightEnough((maxPx) => pngFallback(bytes, maxPx, region));
}

/** A copy that comes out too heavy is made once more, smaller. */
async function lightEnough(make: (maxPx: number) => Promise<ImageCopy | undefined>): Promise<ImageCopy | undefined> {
  const copy = await make(visionLimits.maxPx);
  return (copy && copy.data.length > visionLimits.passBytes && (await make(shrinkEdge(copy)))) || copy;
}

/** Nothing for a PNG that the own codec does not read. */
export async function pngFallback(
  bytes: Buffer,
  maxPx = visionLimits.maxPx,
  region?: Region,
): Promise<ImageCopy | undefined> {
  const whole = await decodePng(bytes, visionLimits.decodePixels);
  if (!whole) return undefined;
  const image = region ? cropPixels(whole, region) : whole;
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

/** Why a conversion failed, to stand within a sentence. */
export function failureWords(error: unknown): string {
  return error instanceof OstrelError ? error.message.replace(/\.$/, '') : 'the image could not be read';
}
