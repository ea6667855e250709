import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import { readRuntimeJson, runtimeJsonFile } from '../../machine/companies/runtime-json.ts';

/** Of two starts in the same instant, this lets one win. */
const waitMs = 300;

/**
 * Holds the company for this process: a second runtime would take the first one's running turns for cut off, and do
 * their work again. The lock is SQLite's on an empty file, which the system frees when the process dies. It is also
 * freed when this process opens and closes that file, or drops the result.
 */
export function lockCompany(dataDir: string): { close(): void } {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const lock = new Sqlite(join(dataDir, 'runtime.lock'), { timeout: waitMs });
  try {
    return lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if (!(error instanceof Sqlite.SqliteError) || error.code !== 'SQLITE_BUSY') throw error;
    const other = attempt(() => readRuntimeJson(readFileSync(runtimeJsonFile(dataDir), 'utf8')));
    const where = other ? `: process ${other.pid}, port ${other.port}` : '';
    throw new OstrelError('conflict', `This company is already running${where}.`);
  }
}
