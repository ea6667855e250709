import { basename } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { type ImageSize, imageSize } from '../../../machine/files/image-size.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';
import { sniffBytes } from '../../../machine/files/sniff-mime.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { decideMime, mediaKindOf } from '../facts/file-types.ts';
import { convertAlone, convertImage, failureWords, type ImageJob, needsAnalyzerText } from './convert-image.ts';
import { canPassImage, type ImageInfo, imageInfo, readImageBytes, visionLimits } from './image-info.ts';
import { withoutMetadata } from './picture-alone.ts';
import { keepVisionCopy, visionCopyOf } from './vision-cache.ts';

export interface ModelImage extends Partial<ImageSize> {
  data: Uint8Array;
  mime: string;
  converted: boolean;
  /** It shows only the region that was asked for. */
  cut: boolean;
}

/** A stored image, or a region of it, in a form that models take. */
export async function imageForModel(services: Services, { fileId, mime, region }: ImageJob): Promise<ModelImage> {
  const path = await services.files.local(fileId);
  const info = await imageInfo(path, mime);
  if (!info) throw new OstrelError('not_found', 'The stored image is missing.');
  if (!region && canPassImage(info)) return unchanged(path, info);
  const kept = region ? undefined : await keptCopy(services, fileId);
  if (kept) return kept;
  try {
    const copy = await convertImage(services, { fileId, mime: info.mime, region });
    if (!region)
      await guardedAsync(services.log, 'caching a converted image failed', () =>
        keepVisionCopy(services, fileId, copy),
      );
    return { ...copy, converted: true, cut: region !== undefined };
  } catch (error) {
    if (canPassImage(info, visionLimits.fallbackPx)) return unchanged(path, info);
    const code = error instanceof OstrelError ? error.code : 'unavailable';
    throw new OstrelError(code, `This image cannot be shown: ${failureWords(error)}.`);
  }
}

export async function imageOfPath(
  services: Services,
  path: string,
): Promise<ModelImage & { name: string; bytes: number }> {
  const name = basename(path);
  const mime = decideMime(await withWindowReader(path, ({ read }) => read(0, sniffBytes)), name);
  const info = mediaKindOf(mime) === 'image' ? await imageInfo(path, mime) : undefined;
  if (!info) throwBadRequest('This file is not an image.');
  if (info.bytes > visionLimits.readBytes) throwBadRequest('This image cannot be shown: it is over 40 MB.');
  return { ...(await fileForModel(services, path, info)), name, bytes: info.bytes };
}

async function fileForModel(services: Services, path: string, info: ImageInfo): Promise<ModelImage> {
  const { host, files, clock } = services;
  if (canPassImage(info)) return unchanged(path, info);
  if (host.media?.image) {
    // The host reads only stored files. A content that was stored before is somebody's, and stays.
    const before = clock.now();
    const { id, mime, createdAt } = await files.putPath(path, info.mime);
    if (createdAt >= before) files.reclaim([id]);
    return imageForModel(services, { fileId: id, mime });
  }
  const copy = await convertAlone(services.paths, await readImageBytes(path), info);
  if (copy) return { ...copy, converted: true, cut: false };
  if (canPassImage(info, visionLimits.fallbackPx)) return unchanged(path, info);
  throw new OstrelError('unavailable', `This image cannot be shown: ${needsAnalyzerText}.`);
}

async function unchanged(path: string, { mime, width, height }: ImageInfo): Promise<ModelImage> {
  return { data: withoutMetadata(await readImageBytes(path), mime), mime, width, height, converted: false, cut: false };
}

/** Nothing either when the cache was pruned just now. */
async function keptCopy(services: Services, fileId: string): Promise<ModelImage | undefined> {
  const copy = visionCopyOf(services, fileId);
  const data = copy && (await readImageBytes(copy.path).catch(() => undefined));
  return data && { data, mime: copy.mime, ...imageSize(data, copy.mime), converted: true, cut: false };
}
