import { stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { attempt } from '../../../../common/attempt.ts';
import { maxPrintChars } from '../../../../common/desktop/print-limit.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { decideMime } from '../../../media/facts/file-types.ts';
import { mediaForTool } from '../../../media/library/tool-media.ts';
import { storedFileAt } from '../../../media/tools/stored-file-at.ts';
import { pathFrom } from '../../../security/real-path.ts';
import type { ToolContext } from '../../tool-context.ts';
import type { Need } from '../../tool-definition.ts';
import { resultContentText } from '../../tool-result.ts';
import { readStart } from '../read-start.ts';
import { baseFolder, realWorkspacePath, shownPath } from '../workspace-paths.ts';
import { withPictures } from './page-pictures.ts';

/** More are not embedded: the person may have to be asked about each. */
const maxPictures = 200;
const maxNamed = 10;
const printable = /^image\/(?:png|jpeg|gif|webp|avif|bmp|x-icon|svg\+xml)$/;

/** By element, why the printer leaves out what it names. */
const notPrinted: Record<string, string> = {
  object: 'pictures are printed from <img>',
  embed: 'pictures are printed from <img>',
  link: 'styles are printed from a <style> in the page',
};

/** The page is printed to a file at `target`, as the agent wrote that path. */
interface Page {
  html: string;
  target: string;
}

/** Each picture of this PC in the page is one more file that the agent reads. */
export function pictureNeeds(context: ToolContext, page: Page): Need[] {
  const places = [...picturesIn(page.html)]
    .slice(0, maxPictures)
    .flatMap(([address, { reason }]) => (reason ? [] : placesOf(context, page.target, address)));
  const isApart = context.split?.worktree;
  return places.map((path) => ({ capability: 'read', path: isApart ? pathFrom(baseFolder(context), path) : path }));
}

/** The page with its pictures inside, and which are not: the printer loads nothing. Their needs were met. */
export async function embedPictures(context: ToolContext, page: Page): Promise<{ html: string; missing: string[] }> {
  const embedded = new Map<string, string>();
  const missing: string[] = [];
  let room = maxPrintChars - page.html.length;
  let count = 0;
  for (const [address, { uses, reason }] of picturesIn(page.html)) {
    try {
      if (++count > maxPictures) throwBadRequest(`a PDF takes ${maxPictures} pictures`);
      if (reason) throwBadRequest(reason);
      const data = await readPicture(context, placesOf(context, page.target, address), room / uses, address);
      room -= data.length * uses;
      embedded.set(address, data);
    } catch (error) {
      missing.push(`${brief(address, 120)} (${errorText(error)})`);
    }
  }
  const html = withPictures(page.html, (address) => embedded.get(address));
  return { html, missing };
}

/** How the tool's answer says what is not in the PDF. */
export function missingPicturesText(missing: readonly string[] = []): string {
  if (missing.length === 0) return '';
  const more = missing.length > maxNamed ? `; and ${missing.length - maxNamed} more` : '';
  return ` NOT in the PDF: ${missing.slice(0, maxNamed).join('; ')}${more}. I mend that and write it again, or say what is missing.`;
}

/** By address, the pictures that are not in the page yet: how often it shows them, or why it cannot. */
function picturesIn(html: string): Map<string, { uses: number; reason?: string }> {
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

/** Where the picture may lie: beside the page, or like other paths of an agent, in the workspace. */
function placesOf({ services }: ToolContext, target: string, address: string): string[] {
  if (/^file:/i.test(address)) return [attempt(() => fileURLToPath(address)) ?? []].flat();
  if (/^(?:[a-z][a-z\d+.-]+:|[\\/]{2})/i.test(address)) return [];
  const path = attempt(() => decodeURIComponent(address)) ?? address;
  if (/^~[\\/]/.test(path)) return [join(services.outside.home, path.slice(1))];
  return isAbsolute(path) ? [path] : [...new Set([target.replace(/[^\\/]*$/, '') + path, path])];
}

async function readPicture(context: ToolContext, places: string[], maxChars: number, address: string): Promise<string> {
  const { services } = context;
  if (places.length === 0) {
    throwBadRequest(
      /^file:/i.test(address) ? 'not an address of a file here' : 'not a file of this PC: I save it as one first',
    );
  }
  for (const place of places) {
    const path = realWorkspacePath(context, place);
    const stored = storedFileAt(services, path);
    if (stored) {
      const found = mediaForTool(context, stored, 'print');
      if ('refused' in found) throwBadRequest(resultContentText(found.refused));
      await services.files.local(stored);
    }
    const stats = await stat(path).catch(() => undefined);
    if (!stats?.isFile()) continue;
    const size = byteSizeText(stats.size);
    if ((stats.size * 4) / 3 + 50 > maxChars) throwBadRequest(`too large with its ${size}: a smaller copy fits`);
    const bytes = await readStart(path, stats.size);
    const mime = decideMime(bytes, path);
    if (!printable.test(mime)) throwBadRequest(`${mime} is no picture that can be printed: PNG and JPEG are`);
    return `data:${mime};base64,${bytes.toString('base64')}`;
  }
  return throwBadRequest(`no file at ${places.map((place) => shownPath(context, place)).join(' or ')}`);
}
