import { stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { attempt } from '../../../../common/attempt.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { pathFrom } from '../../../../machine/files/real-path.ts';
import { mediaForTool } from '../../../media/library/tool-media.ts';
import { storedFileAt } from '../../../media/tools/stored-file-at.ts';
import type { ToolContext } from '../../tool-context.ts';
import type { Need } from '../../tool-definition.ts';
import { resultContentText } from '../../tool-result.ts';
import { baseFolder, realWorkspacePath, shownPath } from '../workspace-paths.ts';
import { type EmbeddedPage, embedEach, maxPictures, pictureData, picturesIn } from './embed-each.ts';

const maxNamed = 10;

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
export function embedPictures(context: ToolContext, { html, target }: Page): Promise<EmbeddedPage> {
  return embedEach(html, (address, maxChars) =>
    readPicture(context, placesOf(context, target, address), maxChars, address),
  );
}

/** How the tool's answer says what is not in the PDF. */
export function missingPicturesText(missing: readonly string[] = []): string {
  if (missing.length === 0) return '';
  const more = missing.length > maxNamed ? `; and ${missing.length - maxNamed} more` : '';
  return ` NOT in the PDF: ${missing.slice(0, maxNamed).join('; ')}${more}. I mend that and write it again, or say what is missing.`;
}

/** Where the picture may lie: beside the page, or like other paths of an agent, in the workspace. */
function placesOf({ services }: ToolContext, target: string, address: string): string[] {
  if (/^file:/i.test(address)) return [attempt(() => fileURLToPath(address)) ?? []].flat();
  if (/^(?:[a-z][a-z\d+.-]+:|[\\/]{2})/i.test(address)) return [];
  const path = attempt(() => decodeURIComponent(address)) ?? address;
  if (/^~[\\/]/.test(path)) return [join(services.outside.home, path.slice(1))];
  return isAbsolute(path) ? [path] : [...new Set([withoutEnd(target, /[^\\/]/) + path, path])];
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
    return pictureData(path, stats.size, maxChars);
  }
  return throwBadRequest(`no file at ${places.map((place) => shownPath(context, place)).join(' or ')}`);
}
