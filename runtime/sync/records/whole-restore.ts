import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { standOver } from '../../storage/chats/chat-notes.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { SyncUnits, staleHash } from '../../storage/sync-units/sync-units.ts';
import type { Arrival, RecordKind } from '../kinds/sync-kind.ts';
import { others, partTimes, type Times, timeOf } from '../parts/part-times.ts';
import { RowParts } from '../parts/row-parts.ts';
import { type RecordTable, type Restored, restored, type SharedTable, sharedTables } from '../shared-tables.ts';
import { stampTogether } from './first-stamps.ts';
import type { SyncRecords } from './sync-records.ts';

const place = ['sync', 'whole-restore'] as const;
const due = ['sync', 'whole-restore-due'] as const;

/** By kind, the keys of what the PC itself had removed since the backup. */
type Removed = Partial<Record<'conversations' | 'messages', string[]>>;

/**
 * For a data file from a backup that is to count on other PCs, too. Colleagues' PCs never tell what was removed, so that comes
 * from `replaced`, the data file whose place it takes.
 */
export function noteWholeRestore(db: Database, now: number, replaced?: Database): void {
  const removed = (kind: keyof Removed) =>
    (replaced?.all('SELECT key FROM sync_units WHERE gone = 1 AND kind = ?', [kind]) ?? [])
      .map(({ key }) => String(key))
      .filter((id) => db.get(`SELECT 1 FROM ${kind} WHERE id = ?`, [id]));
  // The room of a task that was removed may have been opened again since, without what was said in it.
  const openedAnew = (replaced?.all('SELECT id, created_at FROM conversations') ?? [])
    .map(({ id, created_at }) => ({ id: String(id), createdAt: Number(created_at) }))
    .filter((chat) => db.get('SELECT 1 FROM conversations WHERE id = :id AND created_at < :createdAt', chat))
    .map(({ id }) => id);
  if (replaced) markFromAhead(db, now, replaced);
  const kv = new KvStore(db);
  kv.set(...place, now, now);
  const conversations = [...removed('conversations'), ...openedAnew];
  kv.set(...due, { conversations, messages: removed('messages') } satisfies Removed, now);
}

/** What was changed while a clock was ahead would else stand over the backup on the other PCs. */
function markFromAhead(db: Database, now: number, replaced: Database): void {
  if (!db.get("SELECT 1 FROM sqlite_schema WHERE name = 'sync_marks'")) return;
  for (const { kind, key, at } of replaced.all('SELECT kind, key, at FROM sync_units WHERE gone = 0 AND at >= ?', [
    now,
  ]))
    if (typeof restored[kind as RecordTable] === 'object')
      db.run('INSERT OR REPLACE INTO sync_marks VALUES (?, ?, ?)', [String(kind), String(key), Number(at) + 1]);
}

/** When the whole company was last put back here: what others removed before then returns, however late they tell. */
export function wholeRestoreAt(db: Database): number | undefined {
  return new KvStore(db).get<number>(...place);
}

/**
 * Makes the records of the backup the latest, once. They lose their versions, and their marks bear the time of the restore:
 * so each gets a new version of that time, also after a cut.
 */
export function followWholeRestore(records: SyncRecords): void {
  const { db } = records.services;
  const [kv, now] = [new KvStore(db), wholeRestoreAt(db)];
  if (now === undefined || !kv.has(...due)) return;
  const { conversations = [], messages = [] } = kv.get<Removed>(...due) ?? {};
  db.tx(() => {
    for (const [table, how] of Object.entries(restored) as [RecordTable, Restored | string][])
      if (typeof how === 'object' && records.kind(table)) makeLatest(db, table, how, now);
    renew(records, 'messages', messages, now);
    for (const id of conversations) renewChat(records, id, now);
    kv.delete(...due);
  });
}

function makeLatest(db: Database, table: RecordTable, { asNow = [], isOver }: Restored, now: number): void {
  const { key: column = 'id' }: SharedTable = sharedTables[table];
  const [kv, units, parts] = [new KvStore(db), new SyncUnits(db), RowParts.of(table)];
  for (const row of db.all(`SELECT * FROM ${table}`)) {
    const key = String(row[column]);
    if (isOver?.(row, now)) continue;
    if (parts) {
      const before = kv.get<Times>(partTimes, `${table}/${key}`) ?? { [others]: units.get(table, key)?.at ?? 0 };
      const stays = new Set(asNow.map((name) => parts.nameOf(name)));
      const names = [...parts.in(row).keys()].filter(
        (name) => !stays.has(name) && !stays.has(name.split('.', 1)[0] ?? ''),
      );
      const latest = names.map((name) => [name, Math.max(now, timeOf(before, name))]);
      kv.set(partTimes, `${table}/${key}`, { ...before, ...Object.fromEntries(latest) }, now);
    }
    units.drop(table, [key]);
    const ahead = db.get('SELECT at FROM sync_marks WHERE kind = ? AND key = ?', [table, key])?.at;
    const at = Math.max(now, Number(ahead ?? 0));
    if (table === 'chat_notes') standOver(db, key, at);
    db.run('INSERT OR REPLACE INTO sync_marks VALUES (?, ?, ?)', [table, key, at]);
  }
}

const returning = ['conversations', 'messages', 'blocks'];

/**
 * Within a transaction: whether another PC had removed the record before the whole company was put back. Then it gets a
 * version that beats the removal, and so does all that had gone along with a chat. What a member removes stays removed.
 */
export function returns(
  records: SyncRecords,
  kind: RecordKind,
  { id, s, at }: SyncUnitWire,
  arrival: Arrival,
): boolean {
  const { db } = records.services;
  if (s !== null || arrival.personId || !returning.includes(kind.name) || !kind.has(id)) return false;
  const restoredAt = wholeRestoreAt(db);
  if (restoredAt === undefined || at >= restoredAt) return false;
  if (kind.name !== 'conversations') {
    if ((arrival.local?.at ?? 0) >= restoredAt) return false;
    renew(records, kind.name, [id], restoredAt);
    return true;
  }
  if (!renewChat(records, id, restoredAt)) return false;
  db.afterCommit(() => kind.emit(id, arrival, true));
  return true;
}

/** False for one that has begun since. */
function renewChat(records: SyncRecords, id: string, restoredAt: number): boolean {
  const { db } = records.services;
  // A chat stays removed on all PCs, unless it began after that.
  const sql = 'UPDATE conversations SET created_at = :restoredAt WHERE id = :id AND created_at < :restoredAt';
  if (db.run(sql, { id, restoredAt }).changes === 0) return false;
  for (const [name, keys] of Object.entries(keysOfChat))
    renew(
      records,
      name,
      db.all(keys, { id }).map(({ key }) => String(key)),
      restoredAt,
    );
  return true;
}

/** By kind, what is gone with a chat. */
const keysOfChat = {
  conversations: 'SELECT :id AS key',
  messages: 'SELECT id AS key FROM messages WHERE conversation_id = :id ORDER BY seq',
  chat_notes: 'SELECT conversation_id AS key FROM chat_notes WHERE conversation_id = :id',
  reads: 'SELECT :id AS key',
  blocks: `SELECT key FROM kv WHERE ns = '${blockStateNamespace}'
    AND substr(key, 1, instr(key, ':') - 1) IN (SELECT id FROM messages WHERE conversation_id = :id)`,
};

/** What was changed since keeps its place after that time: others may have heard of it already. */
function renew(records: SyncRecords, name: string, keys: readonly string[], restoredAt: number): void {
  const kind = records.kind(name);
  if (!kind || kind.isOutside) return;
  const old: [key: string, h: string][] = [];
  for (const key of keys) {
    const state = kind.isPlain ? undefined : kind.read(key);
    if (!kind.isPlain && !state) continue;
    const [h, at] = [state ? records.hash(kind, state) : staleHash, records.units.get(name, key)?.at ?? 0];
    if (at < restoredAt) old.push([key, h]);
    else records.stamp({ kind: name, key, at: at + 1, gone: false, h });
  }
  records.units.drop(
    name,
    old.map(([key]) => key),
  );
  stampTogether(records, kind, old, restoredAt);
}
