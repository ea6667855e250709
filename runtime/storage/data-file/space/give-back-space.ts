import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { mebibyte } from '../../../../common/sizes.ts';
import type { Database } from '../../database.ts';
import { freeDiskBytes } from '../../free-disk-bytes.ts';

/** Takes a few milliseconds. */
const pagesAtOnce = 64;
/** The thread that copies SQLite's log into the file keeps up with this. */
const restMs = 25;
/** New rows soon need as much. */
const keptPages = 2000;
/** What moves goes through the log first. */
const leastFreeBytes = 200 * mebibyte;

/** Gives the disk back what deleted rows took, in small steps. A file from before this could be done is packed at a start. */
export async function giveBackSpace(db: Database): Promise<void> {
  while (db.isOpen && canShrink(db) && freePages(db) > keptPages) {
    if (freeDiskBytes(dirname(db.raw.name)) < leastFreeBytes) return;
    db.exec(`PRAGMA incremental_vacuum(${pagesAtOnce})`);
    await sleep(restMs, undefined, { ref: false });
    // The file gets shorter once all of the log was copied into it.
    if (db.isOpen && freePages(db) <= keptPages) db.raw.pragma('wal_checkpoint(PASSIVE)');
  }
}

export function canShrink(db: Database): boolean {
  return db.raw.pragma('auto_vacuum', { simple: true }) === 2;
}

export function freePages(db: Database): number {
  return Number(db.raw.pragma('freelist_count', { simple: true }));
}
