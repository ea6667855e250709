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
/** What moves goes through the log first. With less room than this, that is put away after each step and does not grow. */
const ampleBytes = 200 * mebibyte;
const leastFreeBytes = 20 * mebibyte;

/** Gives the disk back what deleted rows took, in small steps. A file from before this could be done is packed at a start. */
export async function giveBackSpace(db: Database, freeBytes = freeDiskBytes): Promise<void> {
  while (db.isOpen && canShrink(db) && freePages(db) > keptPages) {
    const free = freeBytes(dirname(db.raw.name));
    if (free < leastFreeBytes) return;
    db.exec(`PRAGMA incremental_vacuum(${pagesAtOnce})`);
    await sleep(restMs, undefined, { ref: false });
    if (db.isOpen && free < ampleBytes) putLogAway(db);
    // The file gets shorter once all of the log was copied into it, which somebody who reads may hold up.
    for (let n = 0; n < 400 && db.isOpen && freePages(db) <= keptPages && !putLogAway(db); n++)
      await sleep(restMs, undefined, { ref: false });
  }
}

/** Whether all of it is in the file. */
function putLogAway(db: Database): boolean {
  const [state] = db.raw.pragma('wal_checkpoint(PASSIVE)') as { busy: number; log: number; checkpointed: number }[];
  return state?.busy === 0 && state.log === state.checkpointed;
}

export function canShrink(db: Database): boolean {
  return db.raw.pragma('auto_vacuum', { simple: true }) === 2;
}

export function freePages(db: Database): number {
  return Number(db.raw.pragma('freelist_count', { simple: true }));
}
