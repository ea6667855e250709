import { basename } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { InputPart } from '../../engines/shared/input-parts.ts';
import type { Services } from '../../services.ts';
import { blobIdOfPath } from '../blocks/deliverable-paths.ts';
import { convertImage, failureWords } from './convert-image.ts';
import type { ImageFile } from './image-info.ts';
import { canPassImage, imageInfo, readImageBytes, visionLimits } from './image-info.ts';
import { withoutMetadata } from './picture-alone.ts';
import { keepVisionCopy, visionCopyOf } from './vision-cache.ts';

const busy = 'the media analyzer is busy';

/** One part for each picture: itself, a copy that models take, or a line that says why it is not shown. Never fails. */
export async function prepareVisionImages(
  services: Services,
  images: readonly ImageFile[],
  budgetMs = visionLimits.turnMs,
): Promise<InputPart[]> {
  const parts: InputPart[] = [];
  const budget = images.length > 0 ? AbortSignal.timeout(budgetMs) : AbortSignal.abort();
  for (const image of images) parts.push(await visionPart(services, image, budget));
  return parts;
}

async function visionPart(services: Services, { path, mime }: ImageFile, budget: AbortSignal): Promise<InputPart> {
  const info = await imageInfo(path, mime);
  const file = services.files.get(blobIdOfPath(services.paths, path) ?? '');
  const plain = (mime: string) => plainPart(services, { path, mime }, file?.id);
  if (info && canPassImage(info)) return plain(info.mime);
  let copy: ImageFile | string = info ? 'it is no stored file, so no copy can be made' : 'the image could not be read';
  if (info && file) copy = await copyOf(services, file.id, info.mime, budget);
  if (typeof copy !== 'string') return { type: 'image', ...copy };
  if (info && canPassImage(info, visionLimits.fallbackPx)) return plain(info.mime);
  const name = file?.name ?? basename(path);
  const text = `(Image "${name}" is not attached for me to see: ${copy}. media.view with its stored path tries again.)`;
  return { type: 'text', text };
}

/** The picture itself, or where it tells more than it shows, a copy that does not. */
async function plainPart(services: Services, { path, mime }: ImageFile, fileId?: string): Promise<InputPart> {
  const bytes = await readImageBytes(path);
  const data = withoutMetadata(bytes, mime);
  if (data === bytes) return { type: 'image', path, mime };
  const known = fileId && visionCopyOf(services, fileId);
  const copy = known || (await keepVisionCopy(services, fileId ?? sha256Hex(path), { data, mime }));
  return { type: 'image', path: copy.path, mime };
}

/** The copy, or the reason why there is none. A conversion that outlasts the budget goes on, for a later turn. */
async function copyOf(services: Services, fileId: string, mime: string, budget: AbortSignal) {
  const kept = visionCopyOf(services, fileId);
  if (kept || budget.aborted) return kept ?? busy;
  const conversion = convertImage(services, { fileId, mime })
    .then((copy) => keepVisionCopy(services, fileId, copy))
    .catch((error) => {
      services.log.info('an image goes without a converted copy', { fileId, mime, error: errorText(error) });
      return failureWords(error);
    });
  return raceAbort(budget, conversion).catch(() => busy);
}
