import { OstrelError } from '../../../../common/errors.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { ToolCallResult } from '../../../tools/tool-result.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { mediaForTool } from '../../library/tool-media.ts';
import { imageForModel } from '../../vision/image-for-model.ts';

/** The stored picture that a video starts from, in the size that a model takes. */
export async function loadStartImage(
  context: ToolContext,
  reference: string,
): Promise<{ bytes: Buffer; mime: string } | { refused: ToolCallResult }> {
  const found = mediaForTool(context, reference, 'animate');
  if ('refused' in found) return found;
  const { fileId, mime, kind } = found.info;
  if (kind !== 'image') return { refused: errorResult('imageFileId must be a stored image.') };
  try {
    const image = await imageForModel(context.services, { fileId, mime });
    return { bytes: Buffer.from(image.data), mime: image.mime };
  } catch (error) {
    return {
      refused: errorResult(error instanceof OstrelError ? error.message : 'The start image could not be read.'),
    };
  }
}
