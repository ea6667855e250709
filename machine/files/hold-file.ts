import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import Sqlite from 'better-sqlite3';
import { noteHeldFiles } from './held-files.ts';

/**
 * Holds an empty file for this process; nothing when another one holds it. The lock is SQLite's, which the system frees
 * when the process dies. It is also freed when this process opens and closes that file, or drops the result.
 */
export function holdFile(path: string, waitMs = 0): { close(): void } | undefined {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const lock = new Sqlite(path, { timeout: waitMs });
  noteHeldFiles(lock, [path]);
  try {
    return lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    return whenBusy(error, undefined);
  }
}

/** Whether any process holds it. Several may look at once, and none takes another one's look for a hold. */
export function isLocked(path: string): boolean {
  if (!existsSync(path)) return false;
  const look = new Sqlite(path, { readonly: true, timeout: 0 });
  try {
    look.prepare('SELECT 1 FROM sqlite_schema').get();
    return false;
  } catch (error) {
    return whenBusy(error, true);
  } finally {
    look.close();
  }
}

function whenBusy<Answer>(error: unknown, answer: Answer): Answer {
  if (error instanceof Sqlite.SqliteError && error.code === 'SQLITE_BUSY') return answer;
  throw error;
}
