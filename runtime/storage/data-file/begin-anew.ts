import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { dateStamp } from '../../../common/time/date-stamp.ts';
import { nextDatedName } from '../../../machine/files/order-of-making.ts';
import { syncFolder } from '../../../machine/files/write-file-atomic.ts';
import { type DataPaths, databaseFile } from '../data-paths.ts';
import type { Database } from '../database.ts';
import { type OpenOptions, openDataFile } from './open-data-file.ts';

const keptPrefix = 'before-joining-';
/** Named after agents, or full of what they know. */
const agentsEntries = ['agents', 'browser-profiles', 'engine-transcripts'];

/** Stands only once it is whole. */
const waitingFile = (dataDir: string) => `${databaseFile({ data: dataDir })}.anew.part`;

interface Anew extends Pick<OpenOptions, 'version' | 'now' | 'log' | 'markChanges'> {
  /** What goes along. */
  fill(db: Database): void;
}

/** Lays out an empty data file, with which the next start begins. */
export function prepareToBeginAnew({ data, temp }: Pick<DataPaths, 'data' | 'temp'>, { fill, ...options }: Anew): void {
  const file = `${databaseFile({ data })}.part`;
  for (const end of ['', '-wal', '-shm']) rmSync(file + end, { force: true });
  const db = openDataFile({ file, dataDir: temp, ...options });
  try {
    db.tx(() => fill(db));
  } finally {
    db.close();
  }
  renameSync(file, waitingFile(data));
  syncFolder(data);
}

/** Before the data file opens. What it held, and what its agents left, is kept beside it. */
export function beginAnewIfPrepared(dataDir: string, now: number): void {
  const waiting = waitingFile(dataDir);
  if (!existsSync(waiting)) return;
  const kept = join(dataDir, nextDatedName(dataDir, keptPrefix, dateStamp(now, { seconds: true })));
  mkdirSync(kept, { mode: 0o700 });
  for (const name of ['ostrel.db', 'ostrel.db-wal', 'ostrel.db-shm', ...agentsEntries])
    if (existsSync(join(dataDir, name))) renameSync(join(dataDir, name), join(kept, name));
  // Last: a start that was cut off until here goes on with the rest.
  renameSync(waiting, databaseFile({ data: dataDir }));
}
