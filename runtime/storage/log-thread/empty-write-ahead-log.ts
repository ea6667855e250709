import { secondMs } from '../../../common/time/durations.ts';
import type { Log } from '../../../machine/log/log.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Database } from '../database.ts';

/**
 * SQLite wipes deleted rows from the database, but its log keeps their older pages until it is cut. That can't be done while
 * another thread reads or copies it; then it is tried again each second, as SQLite's own waiting would hold up the runtime.
 */
export function emptyWriteAheadLog(services: { db: Database; log: Log }): void {
  const { db, log } = services;
  if (guarded(log, 'wal checkpoint failed', () => cutLog(db)) !== 'busy') return;
  setTimeout(() => db.isOpen && emptyWriteAheadLog(services), secondMs).unref();
}

function cutLog(db: Database): 'cut' | 'busy' {
  const waitMs = db.raw.pragma('busy_timeout', { simple: true });
  db.raw.pragma('busy_timeout = 0');
  try {
    return db.raw.pragma('wal_checkpoint(TRUNCATE)', { simple: true }) === 1 ? 'busy' : 'cut';
  } finally {
    db.raw.pragma(`busy_timeout = ${waitMs}`);
  }
}
