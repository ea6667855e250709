import { maxUploadBytes } from '../../data/files/upload-file.ts';
import { drawn } from './fit-image.ts';
import { fittedSize } from './picture-size.ts';

const unreadable = 'This image could not be opened. Try a PNG or JPEG.';

export function isPictureFile({ type, name }: File): boolean {
  const kinds = 'png|jpe?g|webp|gif|bmp|avif|heic|heif';
  return type ? new RegExp(`^image/(${kinds})$`, 'i').test(type) : new RegExp(`\\.(${kinds})$`, 'i').test(name);
}

/** A picked picture as a data address, no larger than a report needs. */
export async function imageFileToDataUrl(file: File): Promise<string> {
  if (file.size > maxUploadBytes) throw new Error(`${file.name} is larger than 20 MB.`);
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error(unreadable);
  });
  try {
    const isPng = /png$/i.test(file.type || file.name);
    return drawn(picture, fittedSize(picture)).toDataURL(isPng ? 'image/png' : 'image/jpeg', 0.9);
  } finally {
    picture.close();
  }
}
