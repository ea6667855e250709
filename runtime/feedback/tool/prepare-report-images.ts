import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { imageBudget, imageExtensions, isReportImageMime } from '../../../common/feedback/feedback-report.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { downscaleRgb } from '../../../machine/png/pixels.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import { pictureAlone } from '../../media/vision/picture-alone.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { type CoverBlock, paintBlocks } from './cover-blocks.ts';
import { type ImageRequest, reportImageSource } from './image-source.ts';

export interface PreparedImages {
  /** Stored images, covered and small enough to go together. */
  fileIds: string[];
  /** Why the others are left out, a line each. */
  notSent: string[];
  /** Every file that was put into the store on the way. */
  stored: string[];
}

/** An image that cannot be prepared never stops the report. */
export async function prepareReportImages(
  context: ToolContext,
  images: readonly ImageRequest[],
  cover: readonly CoverBlock[],
): Promise<PreparedImages> {
  const { services } = context;
  const budget = imageBudget(images.length);
  const prepared: PreparedImages = { fileIds: [], notSent: [], stored: [] };
  for (const [index, image] of images.entries()) {
    try {
      const source = await reportImageSource(context, image);
      if (source.isCopy) prepared.stored.push(source.fileId);
      const blocks = cover.filter((block) => block.image === image.name).map(clipped);
      const { data, mime } = await fitReportImage(services, source, blocks, budget);
      const extension = isReportImageMime(mime) ? imageExtensions[mime] : 'png';
      const { id } = await services.files.put(data, `feedback-${index + 1}.${extension}`, mime);
      prepared.fileIds.push(id);
      prepared.stored.push(id);
    } catch (error) {
      const label = image.kind === 'screen' ? 'The screen' : `"${image.name}"`;
      prepared.notSent.push(`${label} is not sent: ${reasonOf(error)}.`);
    }
  }
  return prepared;
}

/** Rounding may have put its end a hair outside. */
function clipped(block: CoverBlock): CoverBlock {
  return { ...block, width: Math.min(block.width, 1 - block.x), height: Math.min(block.height, 1 - block.y) };
}

function reasonOf(error: unknown): string {
  return (error instanceof OstrelError && withoutEnd(error.message, /[.\s]/)) || 'it could not be read';
}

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
async function fitReportImage(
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
