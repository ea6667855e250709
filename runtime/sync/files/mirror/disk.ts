import {
  chmodSync,
  lstatSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  type Stats,
  utimesSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { systemErrorCode } from '../../../../common/errors.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { inFolder } from '../../../../machine/files/in-folder.ts';
import { moveIntoPlace } from '../../../../machine/files/move-into-place.ts';
import { cpSync, readFileSync, writeFileSync } from '../../../../machine/files/open-file.ts';
import { sha256OfFile, smallBytes } from '../../../media/store/file-pieces.ts';

/** What the disk says of a file without reading it. */
export interface FileFacts {
  size: number;
  mtime: number;
  /** Also changes when a file of the same size and time was moved here. */
  ctime: number;
  /** Not on Windows, where no file says whether it may be run. */
  mode?: number;
}

export interface DiskEntry {
  kind: 'file' | 'folder' | 'other';
  /** As the folder spells it. */
  name: string;
  facts: FileFacts;
}

/**
 * The disk as a mirror needs it. All steps but reading a whole file are done at once, so that nothing changes between a
 * look at a file and what follows from it.
 */
export interface Disk {
  /** Links are not followed. */
  at(path: string): DiskEntry | undefined;
  names(folder: string): { name: string; kind: DiskEntry['kind'] }[];
  ignoresCase(folder: string): boolean;
  sha256(path: string): Promise<string>;
  /** Of a small file, which takes less time than to wait for it. Nothing for another one, or when it cannot be read. */
  sha256Now(path: string, size: number): string | undefined;
  /** Of a small file. */
  text(path: string): string | undefined;
  write(path: string, text: string): void;
  rename(from: string, to: string): void;
  /**
   * Puts a file that has come in whole under its name, over what stands there, and leaves no part. Nothing when somebody
   * wrote into it since.
   */
  place(part: string, path: string, as: { mtime: number; mode: number }): FileFacts | undefined;
  setMode(path: string, mode: number): void;
  removeFile(path: string): void;
  /** Says whether it was empty, and so is gone. */
  removeEmptyFolder(path: string): boolean;
  /** Another change may follow so soon that the file's times don't show it. */
  mayStillChange(facts: FileFacts): boolean;
}

/** A file that others hold open on Windows is written into, in one go. */
const maxWrittenInto = 4 * mebibyte;

const maxText = mebibyte / 4;

const ignoresCaseMostly = process.platform === 'win32' || process.platform === 'darwin';
const hasModes = process.platform !== 'win32';
/** File systems keep times less finely than they give them. */
const timeStepMs = 20;

export const realDisk: Disk = {
  at(path) {
    const stats = statusOf(path);
    return stats && { kind: kindOf(stats), name: spelling(path), facts: factsOf(stats) };
  },
  names(folder) {
    const entries = attempt(() => readdirSync(folder, { withFileTypes: true })) ?? [];
    return entries.map((entry) => ({ name: entry.name, kind: kindOf(entry) }));
  },
  ignoresCase(folder) {
    const name = basename(folder);
    const other = name === name.toUpperCase() ? name.toLowerCase() : name.toUpperCase();
    if (name === other) return ignoresCaseMostly;
    const ino = statusOf(folder)?.ino;
    return ino !== undefined && statusOf(join(dirname(folder), other))?.ino === ino;
  },
  sha256: sha256OfFile,
  sha256Now: (path, size) => (size > smallBytes ? undefined : attempt(() => sha256Hex(readFileSync(path)))),
  text: (path) => ((statusOf(path)?.size ?? maxText) < maxText ? attempt(() => readFileSync(path, 'utf8')) : undefined),
  write: (path, text) => writeFileSync(path, text),
  rename: renameSync,
  place(part, path, { mtime, mode }) {
    // Before the move: whatever changes it afterwards is somebody's edit.
    attempt(() => utimesSync(part, Date.now() / 1000, mtime / 1000));
    const whole = factsOf(lstatSync(part));
    if (hasModes && whole.mode !== mode) chmodSync(part, mode);
    const folder = { path: dirname(path), mode: mode & 0o077 ? 0o777 : 0o700 };
    inFolder(folder, () => moveOver(part, path, whole.size));
    const now = factsOf(lstatSync(path));
    return now.size === whole.size && now.mtime === whole.mtime ? now : undefined;
  },
  setMode: (path, mode) => void (hasModes && chmodSync(path, mode)),
  removeFile: (path) => rmSync(path, { force: true }),
  removeEmptyFolder(path) {
    try {
      rmdirSync(path);
      return true;
    } catch {
      return false;
    }
  },
  mayStillChange: ({ mtime }) => Math.abs(Date.now() - mtime) < timeStepMs,
};

function moveOver(part: string, path: string, size: number): void {
  try {
    if (size > maxWrittenInto) renameSync(part, path);
    else if (!moveIntoPlace(part, path)) rmSync(part, { force: true });
  } catch (error) {
    if (systemErrorCode(error) !== 'EXDEV') throw error;
    // The folder lies on another disk than the parts.
    const near = `${path}.${process.pid}.tmp`;
    cpSync(part, near, { preserveTimestamps: true });
    renameSync(near, path);
    rmSync(part, { force: true });
  }
}

function statusOf(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (error) {
    // A file stands where one of its folders should.
    if (systemErrorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

function factsOf({ size, mtimeMs: mtime, ctimeMs: ctime, mode }: Stats): FileFacts {
  return { size, mtime, ctime, ...(hasModes && { mode: mode & 0o777 }) };
}

function kindOf(entry: Pick<Stats, 'isFile' | 'isDirectory'>): DiskEntry['kind'] {
  if (entry.isFile()) return 'file';
  return entry.isDirectory() ? 'folder' : 'other';
}

function spelling(path: string): string {
  return basename((ignoresCaseMostly && attempt(() => realpathSync.native(path))) || path);
}
