import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import type { SyncKind } from '../kinds/sync-kind.ts';
import { editStep, others, partTimes, type Times, timeOf } from '../parts/part-times.ts';
import { RowParts } from '../parts/row-parts.ts';
import type { SyncRecords } from './sync-records.ts';

const place = ['sync', 'lost-records'] as const;
const otherPcs = 'of another PC';
const stayingPlace = ['sync', 'staying-agents'] as const;

/** For a data file that came to lack records. */
export function noteLostRecords(db: Database, now: number): void {
  new KvStore(db).set(...place, true, now);
}

/**
 * For the backup of another PC. What only that one could open is lost. And where it says that an agent works "here", that
 * means the other PC, which may go on with it: the versions of agents say what no longer stands in the records.
 */
export function noteOtherPcsRecords(db: Database, now: number): void {
  const kv = new KvStore(db);
  kv.set(...place, otherPcs, now);
  kv.delete(...stayingPlace);
}

interface Staying {
  agentIds: readonly string[];
  /** The id that this PC had. */
  formerId: string;
}

/** For agents that worked on this PC and go on there, though the others know it as another device now. */
export function noteStaying(db: Database, staying: Staying, now: number): void {
  new KvStore(db).set(...stayingPlace, staying, now);
}

/**
 * A record that is missing since then was not removed, though this PC knows a version of it: the version is forgotten
 * before anybody hears that the record is gone, and the other PCs send all they have once more. Nothing when all is here.
 */
export function askForLostRecords(records: SyncRecords): Promise<void> | undefined {
  const { kinds, services } = records;
  const kv = new KvStore(services.db);
  if (!records.self() || !kv.has(...place)) return undefined;
  if (kv.get(...place) === otherPcs) forgetPlaces(records);
  for (const kind of kinds) {
    if (!kind.isOutside) forget(records, kind, (key) => !kind.has(key));
  }
  return askForOutside(records).then(() => void kv.delete(...place));
}

/**
 * What was edited here since the restore stays an edit. Where the agents work is older than whatever others say of it. One that
 * stays goes along with its PC, unless another one has taken it over since.
 */
function forgetPlaces({ units, services: { db, clock, pcs } }: SyncRecords): void {
  const kv = new KvStore(db);
  const placePart = RowParts.of('agents')?.nameOf('device_id') ?? 'device_id';
  const { agentIds = [], formerId = '' } = kv.get<Staying>(...stayingPlace) ?? {};
  const selfId = pcs.self()?.id ?? formerId;
  const ids = db.all('SELECT id FROM agents').map(({ id }) => String(id));
  db.tx(() => {
    for (const id of ids) {
      const times = kv.get<Times>(partTimes, `agents/${id}`) ?? { [others]: units.get('agents', id)?.at ?? 0 };
      const stays = agentIds.includes(id);
      if (stays) db.run('UPDATE agents SET homes = replace(homes, ?, ?) WHERE id = ?', [formerId, selfId, id]);
      const placedAt = stays ? Math.max(0, timeOf(times, placePart)) + editStep : 0;
      kv.set(partTimes, `agents/${id}`, { ...times, [placePart]: placedAt }, clock.now());
    }
    units.drop('agents', ids);
    kv.delete(...stayingPlace);
  });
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
    for (const key of lost) services.db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [kind.name, key]);
    const self = records.self();
    if (self) seen.drop(self.device);
  });
}

function knownKeys({ services: { db } }: SyncRecords, { name }: SyncKind): string[] {
  return db.all('SELECT key FROM sync_units WHERE kind = ? AND gone = 0', [name]).map(({ key }) => String(key));
}
