import Sqlite from 'better-sqlite3';
import { secondMs } from '../../../common/time/durations.ts';

export interface Rewriting {
  file: string;
  /** The table that is emptied before. */
  emptied?: string;
}

/** Writes a database anew, without the deleted rows whose bytes SQLite leaves in it. Its program may go on with it. */
export function rewriteDatabase({ file, emptied }: Rewriting): void {
  const db = new Sqlite(file, { fileMustExist: true, timeout: 10 * secondMs });
  try {
    if (emptied) db.exec(`DELETE FROM "${emptied}"`);
    db.exec('VACUUM');
    const [{ busy } = { busy: 0 }] = db.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[];
    if (busy) throw new Error('The log of the database is in use.');
  } finally {
    db.close();
  }
}
