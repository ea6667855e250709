import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { visionLimits } from '../../../media/vision/image-info.ts';
import { prepareVisionImages } from '../../../media/vision/prepare-vision-images.ts';
import type { Services } from '../../../services.ts';

const maxPictures = 4;
const maxDocuments = 4;
const charsPerDocument = 6000;
const charsInAll = 16_000;
const convertMs = 4000;

export type LeanPart = { type: 'input_text'; text: string } | { type: 'input_image'; image_url: string };

/** Stored files as parts of a lean request. What cannot be shown is named, so that the model knows it is there. */
export async function leanFileParts(services: Services, fileIds: string[]): Promise<LeanPart[]> {
  const { files, secrets, clock } = services;
  const deadline = clock.now() + convertMs;
  const textPart = (text: string): LeanPart => ({ type: 'input_text', text: secrets.redact(text) });
  let [pictures, documents, charsLeft] = [0, 0, charsInAll];

  async function picture({ id, name, mime, size }: StoredFile): Promise<LeanPart> {
    if (++pictures > maxPictures) return textPart(`(Picture "${name}" is attached too, not shown here.)`);
    const path = await files.local(id).catch(() => undefined);
    if (!path) return textPart(`(Picture "${name}" is attached, its bytes are not here.)`);
    const [image] = await prepareVisionImages(services, [{ path, mime }], Math.max(0, deadline - clock.now()));
    const shown = image?.type === 'image' ? image : undefined;
    if (!shown && size > visionLimits.passBytes) return textPart('(One attached picture is too large to show here.)');
    const bytes = shown && (await readFile(shown.path).catch(() => undefined));
    if (!shown || !bytes) return textPart('(One attached picture could not be read.)');
    return { type: 'input_image', image_url: `data:${shown.mime};base64,${bytes.toString('base64')}` };
  }

  async function document({ id, name, mime }: StoredFile): Promise<LeanPart> {
    const allowance = Math.min(charsPerDocument, charsLeft);
    if (documents >= maxDocuments || allowance <= 0)
      return textPart(`(File "${name}" is attached too, not shown here.)`);
    // Read well beyond the allowance: a secret that the cut halves could no longer be masked.
    const read = await files.text(id, 2 * charsInAll).catch(() => undefined);
    if (!read) return textPart(`(File "${name}" (${mime}) is attached, its content is not readable here.)`);
    const text = secrets.redact(read);
    const shown = firstChars(text, allowance);
    documents++;
    charsLeft -= shown.length;
    return textPart(`Document "${name}":\n${shown}${shown.length < text.length ? '\n(cut here)' : ''}`);
  }

  const parts: LeanPart[] = [];
  for (const file of fileIds.flatMap((id) => files.get(id) ?? [])) {
    parts.push(await (file.mime.startsWith('image/') ? picture(file) : document(file)));
  }
  return parts;
}
