import { modelPicture } from '../../../../common/media/model-picture.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { base64Of } from './base64.ts';

/** Without the desktop app a PC cannot make a photo smaller, so the device that sends it adds the copy for its agents. */
export async function sendSmallCopy(photo: Blob, id: string): Promise<void> {
  const copy = await smallCopyOf(photo);
  if (copy) await rpc.call('files.smallCopy', { id, dataBase64: await base64Of(copy) });
}

/** Nothing for a picture that models take as it is. */
async function smallCopyOf(photo: Blob): Promise<Blob | undefined> {
  const picture = await createImageBitmap(photo);
  try {
    const scale = Math.min(1, modelPicture.maxPx / Math.max(picture.width, picture.height));
    if (scale === 1 && photo.size <= modelPicture.maxBytes) return undefined;
    const [width, height] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale)));
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const pen = canvas.getContext('2d');
    if (!pen) return undefined;
    pen.imageSmoothingQuality = 'high';
    // A JPEG shows what is clear as black.
    pen.fillStyle = '#fff';
    pen.fillRect(0, 0, canvas.width, canvas.height);
    pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return await new Promise((resolve) => canvas.toBlob((blob) => resolve(blob ?? undefined), 'image/jpeg', 0.85));
  } finally {
    picture.close();
  }
}
