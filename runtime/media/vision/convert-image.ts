import { join } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import type { Region } from '../../../common/media/media-ref.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ImageSize } from '../../../machine/files/image-size.ts';
import { cropPixels, downscaleRgb } from '../../../machine/png/pixels.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import type { Services } from '../../services.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { readApart } from '../documents/read-apart.ts';
import { readImageBytes, visionLimits } from './image-info.ts';

const minShrunkPx = 512;
/** A photo of 50 megapixels takes some 400 MB. */
const apartBytes = 1024 * mebibyte;
const apartMs = 20 * secondMs;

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

/** A copy that models take, made by the desktop host, or without it in a process of its own. */
export async function convertImage(
  { host, files, paths }: Services,
  { fileId, mime, region }: ImageJob,
): Promise<ImageCopy> {
  let failure = new OstrelError('unavailable', needsAnalyzerText);
  const { media } = host;
  try {
    const cut = region && { region: { x: region.x, y: region.y, w: region.width, h: region.height } };
    const copy = await lightEnough(async (maxPx) => media?.image?.({ fileId, mime, maxPx, ...cut }));
    if (copy) return copy;
  } catch (error) {
    failure = error instanceof OstrelError ? error : new OstrelError('unavailable', 'the image could not be converted');
  }
  const copy = await convertAlone(paths, await readImageBytes(files.path(fileId)), { mime, region });
  if (!copy) throw failure;
  return copy;
}

/** Without the desktop. */
export async function convertAlone(
  paths: Pick<DataPaths, 'resources'>,
  bytes: Buffer,
  { mime, region }: Pick<ImageJob, 'mime' | 'region'>,
): Promise<ImageCopy | undefined> {
  const copy = mime === 'image/png' && (await lightEnough((maxPx) => pngFallback(bytes, maxPx, region)));
  return copy || lightEnough((maxPx) => shrinkApart(paths, bytes, maxPx, region));
}

/** Nothing where the canvas is missing, or doesn't know the format. */
async function shrinkApart(
  { resources }: Pick<DataPaths, 'resources'>,
  bytes: Buffer,
  maxPx: number,
  { x, y, width, height }: Region = { x: 0, y: 0, width: 1, height: 1 },
): Promise<ImageCopy | undefined> {
  const program = join(resources, 'programs', 'shrink-picture.mjs');
  const numbers = [maxPx, apartBytes, apartMs, x, y, width, height];
  const answer = await readApart(program, numbers, bytes, { what: 'picture', ms: apartMs }).catch(() => undefined);
  const { data, width: wide, height: high } = answer ?? {};
  if (typeof data !== 'string' || typeof wide !== 'number' || typeof high !== 'number') return undefined;
  return { data: Buffer.from(data, 'base64'), mime: 'image/jpeg', width: wide, height: high };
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
