import { readdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import type { PathList } from '../../../common/records/path.ts';
import { nearPaths } from './near-paths.ts';
import { pathEntry } from './path-entry.ts';
import { pathError, systemCode } from './path-error.ts';

const maxEntries = 5000;

export async function listPathHere(path: string): Promise<PathList> {
  const place = { path, ...(dirname(path) !== path && { parent: dirname(path) }) };
  try {
    const all = await readdir(path, { withFileTypes: true });
    // No folder is left out while files are listed.
    const first = [...all.filter((entry) => !entry.isFile()), ...all.filter((entry) => entry.isFile())];
    const entries = await Promise.all(first.slice(0, maxEntries).map((entry) => pathEntry(path, entry)));
    const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
    entries.sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name));
    return { ...place, entries, total: all.length };
  } catch (error) {
    const code = systemCode(error);
    if (code === 'ENOENT') return { ...place, entries: [], total: 0, missing: true, near: await nearPaths(path) };
    throw code === 'ENOTDIR'
      ? new OstrelError('conflict', 'This path is not a folder.')
      : pathError(error, 'listing', path);
  }
}
