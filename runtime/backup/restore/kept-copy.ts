import { existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { lstat, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { datedNames } from '../../../machine/files/order-of-making.ts';
import { backupsIn } from '../company-backups.ts';
import { eachInTree } from '../copy/each-in-tree.ts';
import { hasStagedRestore } from './restore-marker.ts';

export const keptPrefix = 'before-restore-';
/** What a kill leaves in there goes with the next start. */
const deletedFolder = 'deleted.part';

/** The folders to which restores moved the company that they replaced, the newest first. */
export function keptCopies(dataDir: string): { path: string; at: number }[] {
  return datedNames(dataDir, keptPrefix)
    .map((name) => join(dataDir, name))
    .filter((path) => isKeptCopy(dataDir, path))
    .map((path) => ({ path, at: statSync(path).mtimeMs }))
    .reverse();
}

export function keptCopy(dataDir: string): { path: string; at: number } | undefined {
  return keptCopies(dataDir)[0];
}

/** Of replaced data or of backups: what each of these folders takes up. */
export function measuredCopies<Copy extends { path: string }>(copies: Copy[]): Promise<(Copy & { bytes: number })[]> {
  return Promise.all(copies.map(async (copy) => ({ ...copy, bytes: await bytesIn(copy.path) })));
}

export function isKeptCopy(dataDir: string, path: string): boolean {
  return dirname(path) === dataDir && basename(path).startsWith(keptPrefix) && existsSync(join(path, 'ostrel.db'));
}

/** It leaves its place whole first, so that no part of one is ever put back. */
export async function deleteKeptCopy(dataDir: string, path: string): Promise<void> {
  const folder = join(dataDir, deletedFolder);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  renameSync(path, join(folder, basename(path)));
  await rm(folder, { recursive: true, force: true, maxRetries: 3 });
}

/**
 * At a start: an older one goes once it was put back, for then a backup has all of it. Any other one may be all that is
 * left of what was done before its restore, so that only the person deletes it.
 */
export async function deleteSpareCopies(dataDir: string): Promise<void> {
  await rm(join(dataDir, deletedFolder), { recursive: true, force: true, maxRetries: 3 });
  if (hasStagedRestore(dataDir)) return;
  const backedUp = new Set(backupsIn(dataDir).map(({ manifest }) => manifest.createdAt));
  for (const { path } of keptCopies(dataDir).slice(1))
    if (backedUp.has(closedAt(path))) await deleteKeptCopy(dataDir, path);
}

/** When the company in there was closed. A backup that was made of it bears this date. */
export function closedAt(kept: string): number {
  return Math.floor(statSync(join(kept, 'ostrel.db')).mtimeMs);
}

async function bytesIn(folder: string): Promise<number> {
  let bytes = 0;
  await eachInTree(folder, async ({ path }) => {
    const status = await lstat(join(folder, path)).catch(() => undefined);
    // Several files are looked at at a time: an await in the sum would lose some.
    bytes += status?.size ?? 0;
  });
  return bytes;
}
