import type { Dirent } from 'node:fs';
import { lstatSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { attempt } from '../../../common/attempt.ts';
import { batchesOf } from '../../../common/batches.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { isHiddenName, isNotePath, pathIn } from '../../storage/memory-paths.ts';
import type { MemoryFolder } from './memory-folder.ts';

export interface NoteFile {
  rel: string;
  mtime: number;
}

/** When each note was last changed, by its path. */
export type NoteTimes = ReadonlyMap<string, number>;

const maxListedFiles = 20_000;
export const fileBatch = 64;

/** The notes under the folders, newest first. Links are not followed. */
export function noteFiles(memory: MemoryFolder, folders: readonly string[], limit = maxListedFiles): NoteFile[] {
  const below = (folder: string): string[] => {
    const found = sortEntries(folder, memory.entries(folder));
    return [...found.notes, ...found.folders.flatMap(below)];
  };
  return withTimes(memory, [...new Set(folders.flatMap(below))]).slice(0, limit);
}

export async function noteFilesAsync(
  memory: MemoryFolder,
  folders: readonly string[],
  limit = maxListedFiles,
): Promise<NoteFile[]> {
  const paths = new Set<string>();
  const toVisit = new Set(folders.filter((folder) => memory.holds(folder)));
  for (const folder of toVisit) {
    const found = sortEntries(folder, await readdir(memory.abs(folder), { withFileTypes: true }).catch(() => []));
    for (const path of found.notes) paths.add(path);
    for (const path of found.folders) toVisit.add(path);
  }
  const files: NoteFile[] = [];
  const look = async (rel: string) => files.push({ rel, mtime: (await lstat(memory.abs(rel))).mtimeMs });
  for (const batch of batchesOf([...paths], fileBatch)) await Promise.allSettled(batch.map(look));
  return files.sort(newestFileFirst).slice(0, limit);
}

export function sortEntries(folder: string, entries: Dirent[]): { notes: string[]; folders: string[] } {
  const paths = (test: (entry: Dirent) => boolean) =>
    entries.filter((entry) => !isHiddenName(entry.name) && test(entry)).map(({ name }) => pathIn(folder, name));
  return {
    notes: paths((entry) => entry.isFile() && isNotePath(entry.name)),
    folders: paths((entry) => entry.isDirectory()),
  };
}

/** Newest first, without those that cannot be looked at. Only those without a known time are. */
export function withTimes(memory: MemoryFolder, paths: string[], known?: NoteTimes): NoteFile[] {
  const timeOf = (rel: string) => known?.get(rel) ?? lstatSync(memory.abs(rel)).mtimeMs;
  return paths.flatMap((rel) => attempt(() => ({ rel, mtime: timeOf(rel) })) ?? []).sort(newestFileFirst);
}

export function newestFileFirst(a: NoteFile, b: NoteFile): number {
  return b.mtime - a.mtime || compareText(b.rel, a.rel);
}
