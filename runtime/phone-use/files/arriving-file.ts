import { constants } from 'node:fs';
import { link, lstat, mkdir, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { copyFile, open } from '../../../machine/files/open-file.ts';
import { copyFolder } from '../../sync/files/home/home-path.ts';
import { checkFileSize, pieceBytes } from './file-answers.ts';
import type { LocalFile } from './local-file.ts';

const existsText = 'The PC destination already exists. Choose a new name.';

/** A file on its way from the phone. It lies in a folder beside its place until it is whole. */
export async function openArriving(path: string, key: string): Promise<LocalFile> {
  if (await lstat(path).catch(unlessMissing)) throw new OstrelError('conflict', existsText);
  const folder = join(dirname(path), `${copyFolder}${key.slice(0, 24)}`);
  await mkdir(folder, { mode: 0o700 }).catch((error: unknown) => {
    if (systemErrorCode(error) !== 'EEXIST') throw error;
  });
  if (!(await lstat(folder)).isDirectory()) {
    throw new OstrelError('forbidden', 'The copy folder is not a real directory.');
  }
  const partial = join(folder, 'copy.part');
  const before = await lstat(partial).catch(unlessMissing);
  if (before && !before.isFile()) throw new OstrelError('forbidden', 'The partial file is not a regular file.');
  const flags = constants.O_RDWR | (constants.O_NOFOLLOW ?? 0);
  const handle = await open(partial, before ? flags : flags | constants.O_CREAT | constants.O_EXCL, 0o600);
  const size = checkFileSize((await handle.stat()).size);
  const held = size - (size % pieceBytes);
  await handle.truncate(held);
  return {
    handle,
    held,
    async finish() {
      await handle.sync();
      await putInPlace(partial, path);
    },
    async close(keep) {
      if (keep) await handle.sync().catch(() => {});
      await handle.close().catch(() => {});
      if (keep) return;
      await rm(partial, { force: true }).catch(() => {});
      await rmdir(folder).catch(() => {});
    },
  };
}

/** Whole or not at all, and never over another file. */
async function putInPlace(partial: string, path: string): Promise<void> {
  try {
    await link(partial, path);
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') throw new OstrelError('conflict', existsText);
    // Memory cards and some network folders know no links.
    await copyInPlace(partial, path);
  }
}

async function copyInPlace(partial: string, path: string): Promise<void> {
  try {
    await copyFile(partial, path, constants.COPYFILE_EXCL);
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') throw new OstrelError('conflict', existsText);
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

function unlessMissing(error: unknown): undefined {
  if (systemErrorCode(error) !== 'ENOENT') throw error;
}
