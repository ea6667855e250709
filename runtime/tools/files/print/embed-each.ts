import { maxPrintChars } from '../../../../common/desktop/print-limit.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { decideMime } from '../../../media/facts/file-types.ts';
import { readStart } from '../read-start.ts';
import { withPictures } from './page-pictures.ts';

/** More are not embedded: the person may have to be asked about each. */
export const maxPictures = 200;
const printable = /^image\/(?:png|jpeg|gif|webp|avif|bmp|x-icon|svg\+xml)$/;

/** By element, why the printer leaves out what it names. */
const notPrinted: Record<string, string> = {
  object: 'pictures are printed from <img>',
  embed: 'pictures are printed from <img>',
  link: 'styles are printed from a <style> in the page',
};

export interface EmbeddedPage {
  html: string;
  /** The pictures that are not inside, each with the reason. */
  missing: string[];
}

/** Puts into the page what `read` gives for each address: a picture as a "data:" address of at most so many characters. */
export async function embedEach(
  page: string,
  read: (address: string, maxChars: number) => Promise<string>,
): Promise<EmbeddedPage> {
  const embedded = new Map<string, string>();
  const missing: string[] = [];
  let room = maxPrintChars - page.length;
  let count = 0;
  for (const [address, { uses, reason }] of picturesIn(page)) {
    try {
      if (++count > maxPictures) throwBadRequest(`a page takes ${maxPictures} pictures`);
      if (reason) throwBadRequest(reason);
      const data = await read(address, room / uses);
      room -= data.length * uses;
      embedded.set(address, data);
    } catch (error) {
      missing.push(`${brief(address, 120)} (${errorText(error)})`);
    }
  }
  return { html: withPictures(page, (address) => embedded.get(address)), missing };
}

/** By address, the pictures that are not in the page yet: how often it shows them, or why it cannot. */
export function picturesIn(html: string): Map<string, { uses: number; reason?: string }> {
  const pictures = new Map<string, { uses: number; reason?: string }>();
  withPictures(html, (address, element) => {
    if (!address || /^(?:#|data:)/i.test(address)) return undefined;
    const known = pictures.get(address);
    // An <object> may hold the same picture as an <img>, for readers like this one.
    const reason = known && !known.reason ? undefined : notPrinted[element];
    pictures.set(address, { uses: (known?.uses ?? 0) + 1, reason });
    return undefined;
  });
  return pictures;
}

export async function pictureData(path: string, bytes: number, maxChars: number): Promise<string> {
  if ((bytes * 4) / 3 + 50 > maxChars)
    throwBadRequest(`too large with its ${byteSizeText(bytes)}: a smaller copy fits`);
  const data = await readStart(path, bytes);
  const mime = decideMime(data, path);
  if (!printable.test(mime)) throwBadRequest(`${mime} is no picture that can be printed: PNG and JPEG are`);
  return `data:${mime};base64,${data.toString('base64')}`;
}
