import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { compareText } from '../../../../common/text/compare-text.ts';
import { isMissingFile } from '../../../../machine/files/read-text-file.ts';

const maxFiles = 20_000;

interface Walk {
  /** Relative to the walked folder, in name order. */
  files: string[];
  /** False when it stopped at its limit or at a folder it could not read. */
  whole: boolean;
}

/** Never follows a symbolic link. `except` names top entries to leave out. */
export async function walkFiles(root: string, except: string[] = []): Promise<Walk> {
  const walk: Walk = { files: [], whole: true };
  const visit = async (folder: string): Promise<void> => {
    const entries = await entriesOf(join(root, folder));
    if (!entries) walk.whole = false;
    for (const entry of entries ?? []) {
      const path = join(folder, entry.name);
      if (except.includes(path)) continue;
      if (walk.files.length >= maxFiles) walk.whole = false;
      else if (entry.isDirectory()) await visit(path);
      else if (entry.isFile()) walk.files.push(path);
    }
  };
  await visit('');
  return walk;
}

export async function subfolders(folder: string): Promise<string[]> {
  return ((await entriesOf(folder)) ?? []).filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** A missing folder is empty; one that cannot be read gives nothing. */
function entriesOf(folder: string): Promise<Dirent[] | undefined> {
  return readdir(folder, { withFileTypes: true }).then(
    (entries) => entries.sort((a, b) => compareText(a.name, b.name)),
    (error) => (isMissingFile(error) ? [] : undefined),
  );
}
