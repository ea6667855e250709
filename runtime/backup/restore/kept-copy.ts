import { existsSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { datedNames } from '../../../machine/files/order-of-making.ts';

export const keptPrefix = 'before-restore-';

/** The newest of the folders to which restores moved the company that they replaced. */
export function keptCopy(dataDir: string): { path: string; at: number } | undefined {
  const newest = datedNames(dataDir, keptPrefix)
    .map((name) => join(dataDir, name))
    .filter((path) => isKeptCopy(dataDir, path))
    .at(-1);
  return newest === undefined ? undefined : { path: newest, at: statSync(newest).mtimeMs };
}

export function isKeptCopy(dataDir: string, path: string): boolean {
  return dirname(path) === dataDir && basename(path).startsWith(keptPrefix) && existsSync(join(path, 'ostrel.db'));
}
