import { stat } from 'node:fs/promises';
import { throwBadRequest } from '../../../common/errors.ts';
import { baseType } from '../../../common/media/mime-type.ts';
import { modelPicture } from '../../../common/media/model-picture.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { ImageSize } from '../../../machine/files/image-size.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';

export interface ImageFile {
  path: string;
  mime: string;
}

export const visionLimits = {
  maxPx: modelPicture.maxPx,
  passBytes: modelPicture.maxBytes,
  /** Up to this side a picture that could not be converted goes as it is. */
  fallbackPx: 2000,
  readBytes: 40 * mebibyte,
  decodePixels: 16_000_000,
  turnMs: 60_000,
};

const passingTypes = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
const headBytes = 256 * 1024;

export interface ImageInfo extends Partial<ImageSize> {
  mime: string;
  bytes: number;
  animated: boolean;
}

function normalImageMime(mime: string): string {
  return baseType(mime).replace(/^image\/(?:jpg|pjpeg)$/, 'image/jpeg');
}

/** Whether a model takes the picture as it is. */
export function canPassImage({ mime, bytes, animated, width = 0, height = 0 }: ImageInfo, maxPx = visionLimits.maxPx) {
  if (!passingTypes.includes(mime) || bytes > visionLimits.passBytes) return false;
  return !(animated && maxPx <= visionLimits.maxPx) && Math.max(width, height) <= maxPx;
}

/** Nothing when the file cannot be read. */
export function imageInfo(path: string, givenMime: string): Promise<ImageInfo | undefined> {
  const mime = normalImageMime(givenMime);
  return withWindowReader(path, async ({ size, read }) => {
    const head = await read(0, headBytes);
    const animated = mime === 'image/gif' && head.includes('NETSCAPE2.0');
    return { mime, bytes: size, animated, ...imageSize(head, mime) };
  }).catch(() => undefined);
}

export async function readImageBytes(path: string): Promise<Buffer> {
  if ((await stat(path)).size > visionLimits.readBytes) throwBadRequest('the image is over 40 MB');
  return readFile(path);
}
