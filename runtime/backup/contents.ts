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
  links: ListedLinks;
}

/** Links, with their targets, that the backup does not hold as links: they led out of the company, or the disk has none. */
export type ListedLinks = Record<string, string>;

const contentsName = 'contents.json';
const maxBytes = 256 * mebibyte;

/** Gives how many files the backup holds, and their bytes. */
export async function writeContents(folder: string, links: ListedLinks): Promise<{ files: number; bytes: number }> {
  const files = await sizesIn(folder);
  const text = JSON.stringify({ files, links } satisfies Contents);
  await writeFile(join(folder, contentsName), text, { flag: 'wx', mode: 0o600 });
  const sizes = Object.values(files);
  return { files: sizes.length, bytes: sizes.reduce((sum, size) => sum + size, Buffer.byteLength(text)) };
}

/** Refuses a backup that has lost something. More is no harm: a file manager may have left its own files there. */
export async function checkContents(folder: string): Promise<ListedLinks> {
  const { files, links } = await readContents(folder);
  const sizes = await sizesIn(folder);
  const lost = Object.keys(files).find((path) => !((sizes[path] ?? -1) >= Number(files[path])));
  return lost === undefined ? links : refuseLoss(lost);
}

async function readContents(folder: string): Promise<Contents> {
  const file = join(folder, contentsName);
  const status = await lstat(file).catch(() => undefined);
  if (!status?.isFile() || status.size > maxBytes) refuseLoss(contentsName);
  const { files, links } = asObject(tryParseJson(await readFile(file, 'utf8')));
  if (!files) refuseLoss(contentsName);
  return { files: asObject(files), links: asObject(links) } as unknown as Contents;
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
