import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { downscaleRgb } from '../../../machine/png/pixels.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import { pictureAlone } from '../../media/vision/picture-alone.ts';
import type { Services } from '../../services.ts';
import { type CoverBlock, paintBlocks } from './cover-blocks.ts';

interface ImageBytes {
  data: Uint8Array;
  mime: string;
}

const longestSide = 1568;
const shortestSide = 200;
const hostTries = 4;
const pngTries = 6;
const maxHostBytes = 3_750_000;
const maxPixels = 16_000_000;

const cannotPaint =
  'its blocks cannot be painted here (this runtime has no media analyzer, and only a PNG is covered without one)';
const cannotShrink = 'it cannot be made small enough here (this runtime has no media analyzer)';

/** The stored image with its blocks painted, within the budget. Never one of whose blocks any is missing. */
export async function fitReportImage(
  services: Services,
  { fileId, mime }: { fileId: string; mime: string },
  blocks: readonly CoverBlock[],
  budget: number,
): Promise<ImageBytes> {
  let failure: unknown;
  try {
    const image = await fitByHost(services, { fileId, mime }, blocks, budget);
    if (image) return image;
  } catch (error) {
    failure = error;
  }
  const bytes = await services.files.read(fileId);
  if (mime === 'image/png') {
    const image = await fitPngLocally(bytes, blocks, budget);
    if (image) return image;
  } else if (blocks.length === 0 && (mime === 'image/jpeg' || mime === 'image/webp')) {
    const data = pictureAlone(bytes, mime) ?? throwBadRequest('it is damaged');
    if (data.length <= budget) return { data, mime };
  }
  throw failure ?? new OstrelError('unavailable', blocks.length > 0 ? cannotPaint : cannotShrink);
}

/** Nothing from a host without decoders. */
async function fitByHost(
  { host: { media } }: Services,
  image: { fileId: string; mime: string },
  blocks: readonly CoverBlock[],
  budget: number,
): Promise<ImageBytes | undefined> {
  if (!media?.image) return undefined;
  const cover = blocks.map(({ x, y, width, height }) => ({ x, y, w: width, h: height }));
  const job = { ...image, maxBytes: Math.min(budget, maxHostBytes), ...(cover.length > 0 && { cover }) };
  for (let side = longestSide, tries = 0; tries < hostTries && side >= shortestSide; tries++) {
    const { data, mime, width, height } = await media.image({ ...job, maxPx: side });
    if (data.length <= budget) return { data, mime };
    side = shrinkSide(Math.max(width, height), data.length, budget);
  }
  throwBadRequest('it does not fit its share of the report even small');
}

/** Nothing for a PNG that the own codec does not read, or that stays too large. */
async function fitPngLocally(
  bytes: Buffer,
  blocks: readonly CoverBlock[],
  budget: number,
): Promise<ImageBytes | undefined> {
  const image = await decodePng(bytes, maxPixels);
  if (!image) return undefined;
  paintBlocks(image, blocks);
  const fullSide = Math.max(image.width, image.height);
  for (let side = Math.min(longestSide, fullSide), tries = 0; tries < pngTries; tries++) {
    const fitted = (length: number) => Math.max(1, Math.round((length * side) / fullSide));
    const sized = side === fullSide ? image : await downscaleRgb(image, fitted(image.width), fitted(image.height));
    const data = await encodePng(sized);
    if (data.length <= budget) return { data, mime: 'image/png' };
    side = shrinkSide(side, data.length, budget);
    if (side < shortestSide) break;
  }
  return undefined;
}

/** The longest side at which an image that is too heavy should be light enough. */
function shrinkSide(side: number, bytes: number, budget: number): number {
  return Math.min(side - 1, Math.floor(side * Math.sqrt(budget / bytes) * 0.9));
}
