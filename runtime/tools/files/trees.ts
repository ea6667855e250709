// Walks over a folder and all that is in it. Links are never entered.
import type { Stats } from 'node:fs';
import { chmod, lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';

/** Names, in lower case, that show a folder to be a company's data or a browser profile. */
const dataMarks = ['ostrel.db', 'local state', 'login data', 'key4.db'];
const batchSize = 24;

export interface TreeSize {
  files: number;
  folders: number;
  links: number;
  bytes: number;
  /** The first data mark found, as "<folder> (<mark>)". */
  mark?: string;
}

export async function measureTree(
  root: string,
  signal: AbortSignal,
  { stopAtMark }: { stopAtMark: boolean },
): Promise<TreeSize> {
  const size: TreeSize = { files: 0, folders: 0, links: 0, bytes: 0 };
  const walk = async (path: string): Promise<void> => {
    signal.throwIfAborted();
    if (size.mark && stopAtMark) return;
    const stats = await lstat(path);
    if (stats.isSymbolicLink()) size.links++;
    else if (stats.isDirectory()) {
      size.folders++;
      const entries = await readdir(path, { withFileTypes: true });
      const mark = entries.find((entry) => dataMarks.includes(entry.name.toLowerCase()) && !entry.isSymbolicLink());
      if (mark) size.mark ??= `${path} (${mark.name})`;
      await inBatches(entries, ({ name }) => walk(join(path, name)));
    } else {
      size.files++;
      size.bytes += stats.size;
    }
  };
  await walk(root);
  return size;
}

/** Depth first. `removed` is told of each entry, so that a failure can say how far it came. */
export async function removeTree(path: string, signal: AbortSignal, removed: () => void): Promise<void> {
  signal.throwIfAborted();
  const stats = await lstat(path);
  if (stats.isSymbolicLink()) await removeLink(path);
  else if (stats.isDirectory()) {
    await inBatches(await readdir(path), (name) => removeTree(join(path, name), signal, removed));
    signal.throwIfAborted();
    await rmdir(path);
  } else await unlinkFile(path, stats);
  removed();
}

/** A Windows junction goes as an empty folder does. */
export async function removeLink(path: string): Promise<void> {
  await unlink(path).catch((error) => {
    if (!['EPERM', 'EISDIR', 'EACCES'].includes(systemErrorCode(error) ?? '')) throw error;
    return rmdir(path).catch(() => Promise.reject(error));
  });
}

async function unlinkFile(path: string, { mode }: Stats): Promise<void> {
  await unlink(path).catch(async (error) => {
    if (process.platform !== 'win32' || systemErrorCode(error) !== 'EPERM') throw error;
    await chmod(path, mode | 0o200);
    await unlink(path);
  });
}

/** A failure is passed on only when its whole batch has ended: nothing goes on after the answer. */
async function inBatches<T>(items: T[], work: (item: T) => Promise<void>): Promise<void> {
  for (let from = 0; from < items.length; from += batchSize) {
    const outcomes = await Promise.allSettled(items.slice(from, from + batchSize).map(work));
    for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
  }
}
