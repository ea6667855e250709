import type { Dirent, Stats } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
import { isPassing } from '../left-out.ts';

/** A file, a link or something odder. */
export interface Found {
  /** Relative to the top, and empty for the top itself. */
  path: string;
  kind: Kind;
}

type Kind = Pick<Dirent | Stats, 'isFile' | 'isSymbolicLink' | 'isDirectory'>;

type Enter = (folder: string) => Promise<boolean> | boolean;

/** The disk is kept busy only when several files are under way. */
const atOnce = 8;

/** Works on everything in a tree but its folders. `enter` sees each folder before what lies in it, and can skip it. */
export async function eachInTree(
  top: string,
  work: (found: Found) => Promise<void>,
  enter: Enter = () => true,
): Promise<void> {
  const walk = walkTree(top, enter);
  const worker = async () => {
    for await (const found of walk) await work(found);
  };
  // All have stopped before the caller hears of a failure and cleans up.
  const ends = await Promise.allSettled(Array.from({ length: atOnce }, worker));
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

async function* walkTree(top: string, enter: Enter): AsyncGenerator<Found> {
  const kind = await statusOf(top);
  if (kind && !kind.isDirectory()) yield { path: '', kind };
  const folders = kind?.isDirectory() ? [''] : [];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    if (!(await enter(folder))) continue;
    const path = join(top, folder);
    for await (const entry of (await ifStill('isDirectory', path, () => opendir(path))) ?? []) {
      if (isPassing(entry.name)) continue;
      const inside = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(inside);
      else yield { path: inside, kind: entry };
    }
  }
}

const maxTries = 10;

/**
 * What the work gives, or nothing when the path has vanished or become something else meanwhile. Programs may delete and
 * write anew what they change, so it may just be back.
 */
export async function ifStill<T>(kind: keyof Kind, path: string, work: () => Promise<T>): Promise<T | undefined> {
  for (let tries = 1; ; tries++) {
    try {
      return await work();
    } catch (error) {
      const now = await statusOf(path);
      if (!now?.[kind]()) return undefined;
      if (!isMissingFile(error) || tries === maxTries) throw error;
    }
  }
}

function statusOf(path: string): Promise<Stats | undefined> {
  return lstat(path).catch((error) => {
    if (isMissingFile(error)) return undefined;
    throw error;
  });
}
