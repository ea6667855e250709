import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  renameSync,
  rmdirSync,
  rmSync,
} from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { datedNames, nextDatedName } from '../../../machine/files/order-of-making.ts';
import { syncFolder } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { dateStamp } from '../../backup/date-stamp.ts';
import { fitDatabase } from '../../backup/restore/fit-database.ts';
import { clearDamageMark } from '../../storage/data-file/damage.ts';
import { databaseFile } from '../../storage/data-paths.ts';

const folderStart = 'before-repair-';
const keptFolders = 2;

/** What SQLite keeps beside a data file in use: its latest changes, and their index. */
const sideFiles = ['ostrel.db-wal', 'ostrel.db-shm'];

/** Stands only once it is whole, and once all that it replaces is kept. */
const readyFile = (dataDir: string) => `${databaseFile({ data: dataDir })}.ready.part`;

interface CopyBack {
  path: string;
  createdAt: number;
  now: number;
  log: Log;
}

/** Puts a copy of the data file in its place. Gives the folder that keeps what was there. */
export function putCopyBack(dataDir: string, { path, createdAt, now, log }: CopyBack): Promise<string> {
  return replaceDataFile(dataDir, now, async (next) => {
    await copyFile(path, next);
    const gap = { from: createdAt, to: now };
    // A copy that cannot be written to is refused or upgraded by the next start.
    attempt(() => fitDatabase(next, databaseFile({ data: dataDir }), { gap, isOfThisPc: true, log }));
  });
}

/** `write` makes the file that takes the place of the data file. Gives the folder that keeps what was there. */
export async function replaceDataFile(
  dataDir: string,
  now: number,
  write: (next: string) => Promise<void>,
): Promise<string> {
  finishReplacement(dataDir);
  const live = databaseFile({ data: dataDir });
  const next = `${live}.part`;
  const kept = join(dataDir, nextDatedName(dataDir, folderStart, dateStamp(now, { seconds: true })));
  const keptFiles: string[] = [];
  try {
    rmSync(next, { force: true });
    await write(next);
    flush(next);
    mkdirSync(kept, { mode: 0o700 });
    for (const name of ['ostrel.db', ...sideFiles]) {
      if (!existsSync(join(dataDir, name))) continue;
      keptFiles.push(name);
      keepFile(join(dataDir, name), join(kept, name));
    }
    // From here on, a start after a cut goes on with the new file. Until here, it finds the old one untouched.
    renameSync(next, readyFile(dataDir));
    syncFolder(dataDir);
    finishReplacement(dataDir);
    return kept;
  } catch (cause) {
    for (const name of keptFiles) {
      if (!existsSync(join(dataDir, name))) attempt(() => keepFile(join(kept, name), join(dataDir, name)));
    }
    for (const file of [readyFile(dataDir), next]) attempt(() => rmSync(file, { force: true }));
    for (const name of keptFiles) attempt(() => rmSync(join(kept, name), { force: true }));
    attempt(() => rmdirSync(kept));
    const inUse = ['EBUSY', 'EPERM'].includes(systemErrorCode(cause) ?? '');
    const message = inUse
      ? 'The data is in use. Close other Tamsel windows and try again.'
      : 'The copy could not be put back. Nothing was changed.';
    throw new OstrelError('conflict', message, { cause });
  }
}

/**
 * Puts a new data file in place that is whole and waits, also after a cut. What belongs to the old one goes first: the
 * new one would take the old one's latest changes for its own.
 */
export function finishReplacement(dataDir: string): void {
  const ready = readyFile(dataDir);
  if (!existsSync(ready)) return;
  for (const name of sideFiles) rmSync(join(dataDir, name), { force: true });
  // At no moment is there no data file: a start would take the company for a new one.
  renameSync(ready, databaseFile({ data: dataDir }));
  clearDamageMark(dataDir);
}

/** Of what earlier repairs have replaced, only the newest stays beside `kept`. Gives how many went. */
export function pruneRepairCopies(dataDir: string, kept: string): number {
  const others = datedNames(dataDir, folderStart)
    .map((name) => join(dataDir, name))
    .filter((folder) => folder !== kept);
  const superfluous = others.slice(0, Math.max(0, others.length - (keptFolders - 1)));
  for (const folder of superfluous) attempt(() => rmSync(folder, { recursive: true, force: true }));
  return superfluous.length;
}

/** A second name costs nothing, but not every disk has them. */
function keepFile(file: string, target: string): void {
  if (attempt(() => linkSync(file, target) ?? true)) return;
  copyFileSync(file, target);
  flush(target);
}

function flush(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
