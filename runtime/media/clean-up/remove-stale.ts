import type { Dirent } from 'node:fs';
import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';

interface Staleness {
  /** What was last changed before this time goes. */
  before: number;
  concerns(entry: Dirent): boolean;
  maxEntries?: number;
}

/** Deletes the old entries of a folder, which need not exist, and counts them. */
export async function removeStale(folder: string, { before, concerns, maxEntries }: Staleness): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
    if (systemErrorCode(error) === 'ENOENT') return [];
    throw error;
  });
  let removed = 0;
  for (const entry of entries.slice(0, maxEntries).filter(concerns)) {
    const path = join(folder, entry.name);
    const stats = await lstat(path).catch(() => undefined);
    if (!stats || stats.mtimeMs >= before || !concerns(entry)) continue;
    await rm(path, { recursive: true, force: true });
    removed++;
  }
  return removed;
}

export function isPartFile(entry: Dirent): boolean {
  return entry.isFile() && entry.name.endsWith('.part');
}
