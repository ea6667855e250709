import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, open, readlink, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';
import { eachInTree, type Found, ifStill } from './each-in-tree.ts';

interface CopyOptions {
  /** Leaves out a file or folder with all it holds. `links` is how many names the file has. */
  leaveOut?(path: string, links: number): boolean;
  /** The text of the copied link; nothing leaves it out. `path` is relative to the top. */
  linkText(path: string, target: string): string | undefined;
  /** Hears of a link that the disk cannot hold; without this, the copy fails. */
  unlinkable?(path: string, target: string): void;
  /** Files keep the time of their last change. */
  timestamps?: boolean;
  /** When this is over, the copy outlives a power cut. */
  flush?: boolean;
}

/**
 * Copies a file or folder to a path where nothing stands. Whatever vanishes meanwhile is left out, and so is what is
 * neither file, folder nor link.
 */
export async function copyTree(from: string, to: string, options: CopyOptions): Promise<void> {
  const enter = async (path: string) => {
    if (path && options.leaveOut?.(join(from, path), 1)) return false;
    await mkdir(join(to, path), { mode: 0o700 });
    return true;
  };
  await eachInTree(from, (found) => copyOne(found, from, to, options), enter);
}

async function copyOne({ path, kind }: Found, from: string, to: string, options: CopyOptions): Promise<void> {
  const [source, target] = [join(from, path), join(to, path)];
  if (kind.isSymbolicLink()) {
    const leadsTo = await ifStill('isSymbolicLink', source, () => readlink(source));
    if (leadsTo !== undefined) await copyLink(path, leadsTo, target, options);
  } else if (kind.isFile()) {
    await ifStill('isFile', source, async () => {
      const { nlink, atimeMs, mtimeMs } = await lstat(source);
      if (options.leaveOut?.(source, nlink)) return;
      await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      if (options.timestamps) await utimes(target, atimeMs / 1000, mtimeMs / 1000);
      if (options.flush) await flushFile(target);
    });
  }
}

async function copyLink(path: string, leadsTo: string, copy: string, options: CopyOptions): Promise<void> {
  const text = options.linkText(path, leadsTo);
  if (text === undefined) return;
  try {
    await symlink(text, copy);
  } catch (error) {
    // The format of most memory sticks knows no links.
    if (!options.unlinkable || !['EPERM', 'ENOTSUP', 'ENOSYS'].includes(systemErrorCode(error) ?? '')) throw error;
    options.unlinkable(path, leadsTo);
  }
}

async function flushFile(path: string): Promise<void> {
  // Windows flushes only through a handle that may write.
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
