import { existsSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import { dateStamp } from '../../common/time/date-stamp.ts';
import { pathWithin } from '../../machine/files/real-path.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { unusedPath } from './unused-path.ts';

const maxPerMinute = 99;

/** Whether the folder is free of the company's own files, as a backup must be. */
export function liesOutside({ data }: Pick<DataPaths, 'data'>, folder: string): boolean {
  return !pathWithin(data, folder) || pathWithin(join(data, 'backups'), folder);
}

/** Picks the folder of a new backup; `created` says that the backup makes it, and so may remove it. */
export function newBackupFolder(
  paths: Pick<DataPaths, 'data'>,
  now: number,
  dir?: string,
): { folder: string; created: boolean } {
  if (dir === undefined) return { folder: unusedFolder(join(paths.data, 'backups', dateStamp(now))), created: true };
  const folder = resolve(dir);
  if (!liesOutside(paths, folder)) throwBadRequest('Choose a backup folder outside the data folder.');
  const created = !existsSync(folder);
  const isEmpty = created || attempt(() => readdirSync(folder))?.length === 0;
  if (!isEmpty) throw new OstrelError('conflict', 'Choose an empty folder for the backup.');
  return { folder, created };
}

function unusedFolder(base: string): string {
  const folder = unusedPath(base);
  if (Number(folder.slice(base.length + 1)) <= maxPerMinute) return folder;
  throw new OstrelError('conflict', 'Too many backups in this minute. Try again shortly.');
}
