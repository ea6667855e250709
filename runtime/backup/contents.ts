import { lstat, readFile, writeFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { throwBadRequest } from '../../common/errors.ts';
import { asObject, tryParseJson } from '../../common/json.ts';
import { mebibyte } from '../../common/sizes.ts';
import { eachInTree } from './copy/each-in-tree.ts';

/** The size of every file of the backup by its path: a copy on a flaky disk loses some without a word. */
export const contentsName = 'contents.json';
const maxBytes = 256 * mebibyte;

/** Gives how many files the backup holds, and their bytes. */
export async function writeContents(folder: string): Promise<{ files: number; bytes: number }> {
  const sizes = await sizesIn(folder);
  const text = JSON.stringify(Object.fromEntries(sizes));
  await writeFile(join(folder, contentsName), text, { flag: 'wx', mode: 0o600 });
  const bytes = [...sizes.values()].reduce((sum, size) => sum + size, Buffer.byteLength(text));
  return { files: sizes.size, bytes };
}

/** More than was written is no harm: a file manager may have left its own files there. */
export async function refuseLosses(folder: string): Promise<void> {
  const file = join(folder, contentsName);
  const size = await lstat(file).then(
    (status) => status.size,
    () => 0,
  );
  const text = size > 0 && size <= maxBytes ? await readFile(file, 'utf8') : '';
  const written = Object.entries(asObject(tryParseJson(text)));
  const sizes = await sizesIn(folder);
  const [lost] = written.find(([path, size]) => (sizes.get(path) ?? -1) < Number(size)) ?? [];
  if (lost ?? written.length === 0)
    throwBadRequest(`This backup is damaged: ${lost ?? contentsName} is missing or cut short.`);
}

async function sizesIn(folder: string): Promise<Map<string, number>> {
  const sizes = new Map<string, number>();
  await eachInTree(folder, async ({ path, kind }) => {
    if (kind.isFile()) sizes.set(path.replaceAll(sep, '/'), (await lstat(join(folder, path))).size);
  });
  return sizes;
}
