import type { Database } from '../../storage/database.ts';

/** Most commits wait for nothing, so a power cut may take the latest back. This one waits, and takes all before it along. */
export function writeToDisk(db: Database): void {
  db.raw.pragma('synchronous = FULL');
  try {
    const sql = `INSERT INTO kv (ns, key, value, updated_at) VALUES ('sync', 'on-disk', '1', 1)
      ON CONFLICT DO UPDATE SET updated_at = updated_at + 1`;
    db.run(sql);
  } finally {
    db.raw.pragma('synchronous = NORMAL');
  }
}
