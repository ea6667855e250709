import { OstrelError } from '../../../common/errors.ts';
import { imageBudget, imageExtensions, isReportImageMime } from '../../../common/feedback/feedback-report.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { CoverBlock } from './cover-blocks.ts';
import { fitReportImage } from './fit-report-image.ts';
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
