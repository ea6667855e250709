import type { Log } from '../../../machine/log/log.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Database } from '../database.ts';

/** SQLite wipes deleted rows from the database, but its log keeps their older pages until it is cut. */
export function emptyWriteAheadLog({ db, log }: { db: Database; log: Log }): void {
  guarded(log, 'wal checkpoint failed', () => db.exec('PRAGMA wal_checkpoint(TRUNCATE)'));
}
