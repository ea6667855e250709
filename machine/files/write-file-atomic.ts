import { closeSync, fsyncSync, mkdirSync, openSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { moveIntoPlace } from './move-into-place.ts';

/** Hears what the app wrote, so that the change is not taken for an outside edit: the data-folder watcher. */
export interface OwnWrites {
  /** Without a text: the app deleted the file. */
  wrote(path: string, text?: string): void;
}

/**
 * Replaces a file in one step; when this returns, the text is on the disk, and when it throws, the old file stands.
 * `check` runs at the last moment before the old file goes and refuses the write by throwing.
 */
export function writeFileAtomic(path: string, text: string, writes?: OwnWrites, check?: () => void): void {
  writeBytesAtomic(path, Buffer.from(text), check);
  writes?.wrote(path, text);
}

export function writeBytesAtomic(path: string, bytes: Uint8Array, check?: () => void): void {
  const folder = dirname(path);
  const temp = `${path}.${process.pid}.tmp`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    // A leftover of this name would lend the new file its mode, or lead elsewhere if it is a link.
    rmSync(temp, { force: true });
    try {
      writeNewFile(temp, bytes);
      check?.();
      moveIntoPlace(temp, path);
    } finally {
      rmSync(temp, { force: true });
    }
  } catch (error) {
    throw aboutFile(error, temp, path);
  }
  syncFolder(folder);
}

/** Nobody knows the file beside it, which the failure names. */
function aboutFile(error: unknown, temp: string, path: string): unknown {
  if (error instanceof Error && 'path' in error && error.path === temp) {
    Object.assign(error, { path, message: error.message.replaceAll(temp, path) });
  }
  return error;
}

/** Removes what writers that were killed left in a folder. Call it while nobody else writes there. */
export function removeCutOffWrites(folder: string): void {
  for (const name of readdirSync(folder)) {
    if (/\.\d+\.tmp$/.test(name)) rmSync(join(folder, name), { force: true });
  }
}

function writeNewFile(path: string, bytes: Uint8Array): void {
  const file = openSync(path, 'wx', 0o600);
  try {
    writeFileSync(file, bytes);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Makes the rename survive a power cut. */
export function syncFolder(path: string): void {
  try {
    const folder = openSync(path, 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // Windows and some network disks cannot sync a folder; the file is in place all the same.
  }
}
