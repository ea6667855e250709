import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import type { SyncRecords } from './sync-records.ts';

const place = ['sync', 'lost-records'] as const;

/** For a data file of which not all could be saved. */
export function noteLostRecords(db: Database, now: number): void {
  new KvStore(db).set(...place, true, now);
}

/**
 * A record that is missing since then was not removed, though this PC knows a version of it: the version is forgotten
 * before anybody hears that the record is gone, and the other PCs send all they have once more.
 */
export function askForLostRecords(records: SyncRecords): void {
  const { kinds, units, seen } = records;
  const { db } = records.services;
  const kv = new KvStore(db);
  const own = records.self();
  if (!own || !kv.has(...place)) return;
  db.tx(() => {
    for (const kind of kinds) {
      if (kind.isOutside) continue;
      const known = db.all('SELECT key FROM sync_units WHERE kind = ? AND gone = 0', [kind.name]);
      const lost = known.map(({ key }) => String(key)).filter((key) => !kind.has(key));
      units.drop(kind.name, lost);
      for (const key of lost) db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [kind.name, key]);
    }
    seen.drop(own.device);
    kv.delete(...place);
  });
}
