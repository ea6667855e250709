import { isPlaceholderName } from '../../../common/org/placeholder-name.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { bytesOfBase64 } from '../data/files/base64.ts';
import { nativePost } from '../foundation/link/native/native-port.ts';
import { rpc } from '../foundation/link/rpc.ts';

const avatarSide = 64;

let lastSent = '';

/** Tells the phone's app what the company is called and how its person looks, for its own list of companies. */
export async function sendProfileCard(profile: Settings['profile'] | undefined, wanted = false): Promise<void> {
  if (!profile) return;
  const { name: person, company, avatarFileId } = profile;
  const key = `${person}|${company}|${avatarFileId ?? ''}`;
  if (!wanted && key === lastSent) return;
  lastSent = key;
  const named = firstChars(company.trim(), 80);
  const name = isPlaceholderName(named) ? 'First company' : named;
  const avatar = avatarFileId ? await readAvatar(avatarFileId).catch(() => undefined) : undefined;
  // A newer card is on its way.
  if (key === lastSent) nativePost({ t: 'card', name, avatar });
}

async function readAvatar(id: string): Promise<string | undefined> {
  const { dataBase64, mime } = await rpc.call('files.read', { id, maxBytes: 8 * mebibyte });
  return squareAvatar(new Blob([bytesOfBase64(dataBase64)], { type: mime }));
}

/** The centred square of a picture, as small as the app shows it. */
async function squareAvatar(picture: Blob): Promise<string | undefined> {
  const image = await createImageBitmap(picture);
  const crop = Math.min(image.width, image.height);
  const canvas = Object.assign(document.createElement('canvas'), { width: avatarSide, height: avatarSide });
  const [left, top] = [(image.width - crop) / 2, (image.height - crop) / 2];
  const pen = canvas.getContext('2d');
  if (pen) {
    // A JPEG shows what is clear as black.
    pen.fillStyle = '#fff';
    pen.fillRect(0, 0, avatarSide, avatarSide);
    pen.drawImage(image, left, top, crop, crop, 0, 0, avatarSide, avatarSide);
  }
  image.close();
  return canvas.toDataURL('image/jpeg', 0.8);
}
