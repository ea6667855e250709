import { type BigIntStats, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import { type DataPaths, databaseFile } from './data-paths.ts';

/**
 * Whether the path leads to a file that this process holds a lock on, under whatever name. Such a file must not be
 * opened here: closing it again drops every lock that the process has on it.
 */
export function isHeldFile(paths: Pick<DataPaths, 'data'>, path: string): boolean {
  const file = statOf(path);
  if (!file) return false;
  const database = databaseFile(paths);
  return [join(paths.data, 'runtime.lock'), database, `${database}-wal`, `${database}-shm`]
    .map(statOf)
    .some((held) => held?.ino === file.ino && held.dev === file.dev);
}

export function refuseHeldFile(paths: Pick<DataPaths, 'data'>, path: string): void {
  if (!isHeldFile(paths, path)) return;
  throw new OstrelError('forbidden', `${path} is part of the running company's database and cannot be opened here.`);
}

function statOf(path: string): BigIntStats | undefined {
  return attempt(() => statSync(path, { bigint: true, throwIfNoEntry: false }));
}
