import { closeSync, fsyncSync, ftruncateSync, lstatSync, renameSync, writeSync } from 'node:fs';
import { systemErrorCode } from '../../common/errors.ts';
import { openSync, readFileSync } from './open-file.ts';

const windowsRetryDelaysMs = [5, 15, 30];

/**
 * Renames `source` over `target`. A target that a reader or a virus scanner holds cannot be replaced on Windows:
 * it is tried again shortly, and then written into: false says that `source` stays for the caller to remove.
 */
export function moveIntoPlace(
  source: string,
  target: string,
  platform = process.platform,
  rename = renameSync,
): boolean {
  const delays = platform === 'win32' ? [...windowsRetryDelaysMs] : [];
  for (;;) {
    try {
      rename(source, target);
      return true;
    } catch (error) {
      if (!isHeld(error)) throw error;
      const delay = delays.shift();
      if (delay !== undefined) {
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delay);
        continue;
      }
      const status = lstatSync(target, { throwIfNoEntry: false });
      if (status && !status.isFile()) throw error;
      overwrite(openSync(target, status ? 'r+' : 'wx+', 0o600), readFileSync(source));
      return false;
    }
  }
}

function isHeld(error: unknown): boolean {
  const code = systemErrorCode(error);
  return code === 'EPERM' || code === 'EACCES' || code === 'EBUSY';
}

/** Writes over what the file holds, so that it keeps its rights and its other names. A full disk leaves the old content. */
export function writeInto(path: string, bytes: Buffer): void {
  overwrite(openSync(path, 'r+'), bytes);
}

/** The file is never emptied first, so its old bytes keep their room on the disk and can be put back. */
function overwrite(file: number, bytes: Buffer): void {
  try {
    const before = readFileSync(file);
    try {
      setContent(file, bytes);
    } catch (error) {
      setContent(file, before);
      throw error;
    }
  } finally {
    closeSync(file);
  }
}

function setContent(file: number, bytes: Buffer): void {
  for (let done = 0; done < bytes.length; ) done += writeSync(file, bytes, done, bytes.length - done, done);
  ftruncateSync(file, bytes.length);
  fsyncSync(file);
}
