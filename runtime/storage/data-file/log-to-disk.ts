import { open } from 'node:fs/promises';

/**
 * Waits until the log beside the database, in which SQLite writes each commit first, is on the disk. Says whether there is one.
 * SQLite has no locks on this file that would be lost as it is closed here.
 */
export async function logToDisk(database: string): Promise<boolean> {
  const log = await open(`${database}-wal`, 'r+').catch(() => undefined);
  if (!log) return false;
  try {
    await log.datasync();
  } finally {
    await log.close();
  }
  return true;
}
