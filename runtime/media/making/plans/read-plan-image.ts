import { realpath, stat } from 'node:fs/promises';
import { sep } from 'node:path';
import { throwUnavailable } from '../../../../common/errors.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { mediaMaxBytes, sniffImage } from '../http/sniff-answer.ts';

export const planImageJob = 'Image generation with the ChatGPT plan';

const maxBase64Length = Math.ceil(mediaMaxBytes.image / 3) * 4 + 4;

/** A saved image is read only from `savedImages`: its path comes from a run that a prompt steered. */
export async function readPlanImage(
  file: { dataBase64?: string; path?: string },
  savedImages: string,
): Promise<Buffer> {
  const bytes = file.dataBase64 ? decode(file.dataBase64) : await readSaved(file.path, savedImages);
  if (!sniffImage(bytes)) throwUnavailable(`${planImageJob} returned data that is not a PNG, JPEG or WebP image.`);
  return bytes;
}

function decode(text: string): Buffer {
  const data = text.replace(/^data:[^,]*;base64,/, '');
  return data.length > maxBase64Length ? failTooLarge() : Buffer.from(data, 'base64');
}

async function readSaved(path: string | undefined, savedImages: string): Promise<Buffer> {
  if (!path) throwUnavailable(`${planImageJob} returned no image.`);
  const [real, folder] = await Promise.all([path, savedImages].map((one) => realpath(one).catch(() => undefined)));
  if (!folder || !real?.startsWith(folder + sep) || !/\.(?:png|jpe?g|webp)$/i.test(real)) {
    throwUnavailable(`${planImageJob} saved the image where it is not read.`);
  }
  const facts = await stat(real);
  return facts.isFile() && facts.size <= mediaMaxBytes.image ? readFile(real) : failTooLarge();
}

function failTooLarge(): never {
  throwUnavailable('The generated image is larger than 20 MB.');
}
