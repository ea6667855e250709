import { closeSync, existsSync, fsyncSync, realpathSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { openSync } from '../../../../machine/files/open-file.ts';
import { syncFolder } from '../../../../machine/files/write-file-atomic.ts';
import { Database } from '../../database.ts';
import { freeDiskBytes } from '../../free-disk-bytes.ts';
import { readDataFile } from '../open-data-file.ts';
import { currentSchema, schemaVersionOf } from '../schema-version.ts';
import { canShrink, freePages } from './give-back-space.ts';

const worthwhileBytes = 64 * mebibyte;
const leastLeftBytes = 200 * mebibyte;

/** Whether much of the file is free, and it is from before `giveBackSpace` could shrink it. */
export function needsPacking(file: string): boolean {
  const isLoose = (db: Database) =>
    schemaVersionOf(db) === currentSchema && !canShrink(db) && freePages(db) * pageBytes(db) >= worthwhileBytes;
  return attempt(() => readDataFile(file, isLoose)) ?? false;
}

/** Removes what a packing that was cut off has left, and tells whether there was anything. */
export function removeCutOffPacking(path: string): boolean {
  const copy = attempt(() => copyBeside(realpathSync(path)));
  if (copy === undefined || !existsSync(copy)) return false;
  removeCopy(copy);
  return true;
}

/**
 * Puts a copy without the free pages in the file's place; from then on `giveBackSpace` shrinks it. A kill leaves the old
 * file, or the new one. `fit` changes in the copy what does not hold for it, and gets the paths of both.
 */
export function packDataFile(path: string, fit: (db: Database, file: string, copy: string) => void): void {
  // SQLite keeps its log beside the file itself, and not beside a link to it.
  const file = realpathSync(path);
  const copy = copyBeside(file);
  removeCopy(copy);
  try {
    const db = new Database(file);
    try {
      const needed = statSync(file).size - freePages(db) * pageBytes(db) + leastLeftBytes;
      if (freeDiskBytes(dirname(file)) < needed) return;
      const commits = commitsOfOthers(db);
      writeFileSync(copy, '', { flag: 'wx', mode: 0o600 });
      db.raw.pragma('auto_vacuum = INCREMENTAL');
      db.run('VACUUM INTO ?', [copy]);
      const packed = new Database(copy);
      try {
        fit(packed, file, copy);
      } finally {
        packed.close();
      }
      flush(copy);
      if (commitsOfOthers(db) !== commits) throw new Error('Something else has written into the data file.');
    } finally {
      db.close();
    }
    // SQLite would read an old log into the new file.
    if ([file, copy].some((each) => existsSync(`${each}-wal`)))
      throw new Error('Something else has the data file open.');
    renameSync(copy, file);
    syncFolder(dirname(file));
  } finally {
    removeCopy(copy);
  }
}

function copyBeside(file: string): string {
  return `${file}.packed.part`;
}

/** With what SQLite keeps beside it, which would otherwise pass for the next copy's. */
function removeCopy(copy: string): void {
  for (const end of ['-journal', '-wal', '-shm', '']) rmSync(`${copy}${end}`, { force: true });
}

function commitsOfOthers(db: Database): number {
  return Number(db.raw.pragma('data_version', { simple: true }));
}

function pageBytes(db: Database): number {
  return Number(db.raw.pragma('page_size', { simple: true }));
}

function flush(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
