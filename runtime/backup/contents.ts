import { lstat, readFile, writeFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { throwBadRequest } from '../../common/errors.ts';
import { asObject, tryParseJson } from '../../common/json.ts';
import { mebibyte } from '../../common/sizes.ts';
import { eachInTree } from './copy/each-in-tree.ts';

/** What stands in the backup's `contents.json`, by paths in the backup. */
interface Contents {
  /** The size of every file: a copy to a flaky disk loses some without a word. */
  files: Record<string, number>;
  outerLinks: OuterLinks;
}

/** The company's links that led out of it, with their targets. A backup never holds them as links. */
export type OuterLinks = Record<string, string>;

export const contentsName = 'contents.json';
const maxBytes = 256 * mebibyte;

/** Gives how many files the backup holds, and their bytes. */
export async function writeContents(folder: string, outerLinks: OuterLinks): Promise<{ files: number; bytes: number }> {
  const files = await sizesIn(folder);
  const text = JSON.stringify({ files, outerLinks } satisfies Contents);
  await writeFile(join(folder, contentsName), text, { flag: 'wx', mode: 0o600 });
  const sizes = Object.values(files);
  return { files: sizes.length, bytes: sizes.reduce((sum, size) => sum + size, Buffer.byteLength(text)) };
}

/** Refuses a backup that has lost something. More is no harm: a file manager may have left its own files there. */
export async function checkContents(folder: string): Promise<OuterLinks> {
  const { files, outerLinks } = await readContents(folder);
  const sizes = await sizesIn(folder);
  const lost = Object.keys(files).find((path) => !((sizes[path] ?? -1) >= Number(files[path])));
  return lost === undefined ? outerLinks : refuseLoss(lost);
}

async function readContents(folder: string): Promise<Contents> {
  const file = join(folder, contentsName);
  const status = await lstat(file).catch(() => undefined);
  if (!status?.isFile() || status.size > maxBytes) refuseLoss(contentsName);
  const { files, outerLinks } = asObject(tryParseJson(await readFile(file, 'utf8')));
  if (!files) refuseLoss(contentsName);
  return { files: asObject(files), outerLinks: asObject(outerLinks) } as unknown as Contents;
}

function refuseLoss(path: string): never {
  return throwBadRequest(`This backup is damaged: ${path} is missing or cut short.`);
}

async function sizesIn(folder: string): Promise<Contents['files']> {
  const sizes: [string, number][] = [];
  await eachInTree(folder, async ({ path, kind }) => {
    if (kind.isFile()) sizes.push([path.replaceAll(sep, '/'), (await lstat(join(folder, path))).size]);
  });
  return Object.fromEntries(sizes);
}
