import { throwBadRequest } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { readHead } from '../../../machine/files/read-window.ts';
import { sniffMime } from '../../../machine/files/sniff-mime.ts';
import { mediaLimits } from './media-limits.ts';

const unknownType = 'application/octet-stream';

export async function recordingType(path: string, given: string | undefined): Promise<string> {
  return given ?? sniffMime(await readHead(path, 64)) ?? unknownType;
}

/** Refuses a picture that would only break the page. */
export async function pictureType(path: string, size: number, given: string | undefined): Promise<string> {
  const { fileBytes, pixels, headBytes } = mediaLimits.image;
  if (size > fileBytes) {
    throwBadRequest(`This image file is over ${fileBytes / mebibyte} MB, too large to prepare here.`);
  }
  const head = await readHead(path, headBytes);
  const sniffed = sniffMime(head);
  const type = (sniffed?.startsWith('image/') ? sniffed : given) ?? unknownType;
  if (/^image\/hei[cf]/.test(type)) {
    throwBadRequest('HEIC/HEIF photos cannot be read here. Send the photo as JPEG or PNG instead.');
  }
  const { width = 0, height = 0 } = imageSize(head, type) ?? {};
  if (width * height > pixels) {
    throwBadRequest(`This image has over ${pixels / 1_000_000} megapixels, too large to prepare here.`);
  }
  return type;
}
