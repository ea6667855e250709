import type { Dirent } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { PathEntry } from '../../../common/records/path.ts';

export async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}

/** A link to a folder counts as a folder. */
export async function pathEntry(parent: string, entry: Dirent): Promise<PathEntry> {
  const path = join(parent, entry.name);
  return { name: entry.name, path, folder: entry.isSymbolicLink() ? await isFolder(path) : entry.isDirectory() };
}
