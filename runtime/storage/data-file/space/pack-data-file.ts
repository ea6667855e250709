import { closeSync, existsSync, fsyncSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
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

/**
 * Puts a copy without the free pages in the file's place; from then on `giveBackSpace` shrinks it. A kill leaves the old
 * file, or the new one. `prepare` changes what the copy must not have.
 */
export function packDataFile(file: string, prepare: (db: Database) => void): void {
  const copy = `${file}.packed.part`;
  rmSync(copy, { force: true });
  try {
    const db = new Database(file);
    try {
      const needed = statSync(file).size - freePages(db) * pageBytes(db) + leastLeftBytes;
      if (freeDiskBytes(dirname(file)) < needed) return;
      prepare(db);
      writeFileSync(copy, '', { flag: 'wx', mode: 0o600 });
      db.raw.pragma('auto_vacuum = INCREMENTAL');
      db.run('VACUUM INTO ?', [copy]);
    } finally {
      db.close();
    }
    // SQLite would read an old log into the new file.
    if (existsSync(`${file}-wal`)) throw new Error('Something else has the data file open.');
    flush(copy);
    renameSync(copy, file);
    syncFolder(dirname(file));
  } finally {
    rmSync(copy, { force: true });
  }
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
