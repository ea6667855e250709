import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import type { SyncKind } from '../kinds/sync-kind.ts';
import { partTimes } from '../parts/part-times.ts';
import type { SyncRecords } from './sync-records.ts';

const place = ['sync', 'lost-records'] as const;
const otherPcs = 'of another PC';

/** For a data file that came to lack records. */
export function noteLostRecords(db: Database, now: number): void {
  new KvStore(db).set(...place, true, now);
}

/**
 * For the backup of another PC. What only that one could open is lost. And where it says that an agent works "here", that
 * means the other PC, which may go on with it: the versions of agents say what no longer stands in the records.
 */
export function noteOtherPcsRecords(db: Database, now: number): void {
  new KvStore(db).set(...place, otherPcs, now);
}

/**
 * A record that is missing since then was not removed, though this PC knows a version of it: the version is forgotten
 * before anybody hears that the record is gone, and the other PCs send all they have once more. Nothing when all is here.
 */
export function askForLostRecords(records: SyncRecords): Promise<void> | undefined {
  const { kinds, services } = records;
  const kv = new KvStore(services.db);
  if (!records.self() || !kv.has(...place)) return undefined;
  const isOtherPcs = kv.get(...place) === otherPcs;
  for (const kind of kinds) {
    const isUntrue = isOtherPcs && kind.name === 'agents';
    if (!kind.isOutside) forget(records, kind, (key) => isUntrue || !kind.has(key));
  }
  return askForOutside(records).then(() => void kv.delete(...place));
}

async function askForOutside(records: SyncRecords): Promise<void> {
  for (const kind of records.kinds) {
    if (!kind.isOutside) continue;
    const lost = new Set<string>();
    for (const key of knownKeys(records, kind)) if (!(await kind.read(key))) lost.add(key);
    forget(records, kind, (key) => lost.has(key));
  }
}

function forget(records: SyncRecords, kind: SyncKind, isLost: (key: string) => boolean): void {
  const { units, seen, services } = records;
  const lost = knownKeys(records, kind).filter(isLost);
  services.db.tx(() => {
    units.drop(kind.name, lost);
    for (const key of lost) {
      services.db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [kind.name, key]);
      services.db.run('DELETE FROM kv WHERE ns = ? AND key = ?', [partTimes, `${kind.name}/${key}`]);
    }
    const self = records.self();
    if (self) seen.drop(self.device);
  });
}

function knownKeys({ services: { db } }: SyncRecords, { name }: SyncKind): string[] {
  return db.all('SELECT key FROM sync_units WHERE kind = ? AND gone = 0', [name]).map(({ key }) => String(key));
}
