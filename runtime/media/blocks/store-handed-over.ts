import { stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { maxPrintChars } from '../../../common/desktop/print-limit.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { embedEach, pictureData } from '../../tools/files/print/embed-each.ts';
import { pathInBlock, resolveWorkspacePath } from './deliverable-paths.ts';
import type { FileServices } from './slot-resolver.ts';

/**
 * Stores a file that an agent hands over, by its real path. Whoever gets a web page has nothing of what lies beside it, so
 * its pictures go inside, as far as the agent could hand them over, too: `maySee` is asked of their real paths.
 */
export async function storeHandedOver(
  services: FileServices,
  path: string,
  maySee: (file: string) => boolean = () => true,
): Promise<StoredFile> {
  const page = /\.html?$/i.test(path) ? await readPage(path) : undefined;
  const { html } = page
    ? await embedEach(page, (...picture) => readBeside(services, { page: path, maySee }, ...picture))
    : {};
  if (html === undefined || html === page) return services.files.putPath(path);
  return services.files.put(Buffer.from(html), basename(path), 'text/html');
}

/** Nothing for a page that is too long, or not written in UTF-8. */
async function readPage(path: string): Promise<string | undefined> {
  if ((await stat(path)).size > maxPrintChars) return undefined;
  const bytes = await readFile(path);
  return attempt(() => new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes));
}

async function readBeside(
  { paths }: FileServices,
  { page, maySee }: { page: string; maySee(file: string): boolean },
  address: string,
  maxChars: number,
): Promise<string> {
  const path = pathInBlock(attempt(() => decodeURIComponent(address)) ?? address) ?? throwBadRequest('not a path');
  for (const folder of [dirname(page), paths.workspace]) {
    const found = await resolveWorkspacePath(paths, path, folder);
    if (!('refusal' in found) && maySee(found.real))
      return pictureData(found.real, (await stat(found.real)).size, maxChars);
  }
  return throwBadRequest('no file of the workspace');
}
