import { clamp } from '../../../../../common/clamp.ts';

const largestSide = 256;

/** The centred square of a picture, scaled down to what an avatar needs. */
export async function squareAvatarPng(file: Blob): Promise<Blob> {
  if (!file.type.startsWith('image/')) throw new Error('Choose an image file.');
  const image = await createImageBitmap(file).catch(() => {
    throw new Error('This image cannot be read here. Choose a PNG, JPEG, GIF or WebP image.');
  });
  try {
    const crop = Math.min(image.width, image.height);
    const side = clamp(crop, 1, largestSide);
    const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side });
    const pen = canvas.getContext('2d');
    if (pen) {
      pen.imageSmoothingQuality = 'high';
      pen.drawImage(image, (image.width - crop) / 2, (image.height - crop) / 2, crop, crop, 0, 0, side, side);
    }
    const png = pen && (await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png')));
    if (!png) throw new Error('This image cannot be read here.');
    return png;
  } finally {
    image.close();
  }
}
