import { boolToInt, intToBool, type Row, toJson } from '../../../common/columns.ts';
import type { SyncUnit, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';
import type { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';
import { keptByDevice } from './kept-by-device.ts';

/** The record holds ids or numbers that have moved, or is read otherwise: its hash has to be taken anew, and it did not change. */
export const staleHash = '?';

/** The keys above `lo`, up to and with `hi`; without an end when `hi` is null. */
interface KeyRange {
  lo: string;
  hi: string | null;
}

/** Stores and finds one unit per synced record; when units are made and what they carry is the sync engine's matter. */
export class SyncUnits {
  constructor(private readonly db: Database) {}

  get(kind: string, key: string): SyncUnit | undefined {
    const row = this.db.get('SELECT * FROM sync_units WHERE kind = ? AND key = ?', [kind, key]);
    return row && unitFromRow(row);
  }

  put(kind: string, key: string, { v, at, gone, h }: Omit<SyncUnit, 'kind' | 'key'>): void {
    const stamp = parseStamp(v);
    if (!stamp) throw new Error(`not a stamp: ${v}`);
    this.db.run(
      `INSERT INTO sync_units (kind, key, v, src, c, at, gone, h) VALUES (:kind, :key, :v, :src, :c, :at, :gone, :h)
       ON CONFLICT (kind, key) DO UPDATE SET v = :v, src = :src, c = :c, at = :at, gone = :gone, h = :h`,
      { kind, key, v, src: `${stamp.user}.${stamp.device}`, c: stamp.counter, at, gone: boolToInt(gone), h },
    );
  }

  /** Of records that have no unit yet. */
  add(units: readonly SyncUnit[]): void {
    const sql = 'INSERT INTO sync_units (kind, key, v, src, c, at, gone, h) VALUES (?, ?, ?, ?, ?, ?, ?, ?)';
    for (const { kind, key, v, at, gone, h } of units) {
      const end = v.lastIndexOf('.');
      this.db.run(sql, [kind, key, v, v.slice(0, end), Number(v.slice(end + 1)), at, boolToInt(gone), h]);
    }
  }

  /** The latest versions from that source which still stand, the last one first. */
  latestOf(source: string, count: number): SyncUnit[] {
    const sql = 'SELECT * FROM sync_units WHERE src = ? AND gone = 0 ORDER BY c DESC LIMIT ?';
    return this.db.all(sql, [source, count]).map(unitFromRow);
  }

  /** Those of the keys that have no unit, in the given order. */
  missing(kind: string, keys: readonly string[]): string[] {
    return this.db
      .all(
        `SELECT value FROM json_each(:keys) AS given
         WHERE NOT EXISTS (SELECT 1 FROM sync_units WHERE kind = :kind AND key = given.value) ORDER BY given.key`,
        { kind, keys: toJson(keys) },
      )
      .map((row) => String(row.value));
  }

  /**
   * Stamps records from before they were synced with the counters after `base`, which the caller has taken in the
   * same transaction. A key that has a unit keeps it. Gives the new units.
   */
  putExisting(
    kind: string,
    entries: readonly [key: string, h: string][],
    { source, base, at = 0 }: { source: string; base: number; at?: number },
  ): SyncUnit[] {
    return this.db
      .all(
        `INSERT OR IGNORE INTO sync_units (kind, key, v, src, c, at, gone, h)
         SELECT :kind, value ->> 0, :source || '.' || c, :source, c, :at, 0, value ->> 1
         FROM (SELECT value, CAST(:base AS INTEGER) + key + 1 AS c FROM json_each(:entries)) RETURNING *`,
        { kind, source, base, at, entries: toJson(entries) },
      )
      .map(unitFromRow);
  }

  /** A page of the units that a peer with this vector lacks; the last unit of a page is the cursor of the next. */
  lacking(kind: string, vector: VersionVector, after?: SyncUnit, limit = 400, range?: KeyRange): SyncUnit[] {
    return this.db
      .all(
        `SELECT * FROM sync_units INDEXED BY sync_units_order
         WHERE kind = :kind AND (at, src, c, key) > (:at, :src, :c, :key)
           AND c > coalesce(:vector ->> ('$."' || src || '"'), 0)
           AND (:lo IS NULL OR key > :lo) AND (:hi IS NULL OR key <= :hi)
         ORDER BY at, src, c, key LIMIT +:limit`,
        { kind, vector: toJson(vector), limit, ...cursorOf(after), lo: range?.lo ?? null, hi: range?.hi ?? null },
      )
      .map(unitFromRow);
  }

  inRange(kind: string, { lo, hi }: KeyRange, limit = -1): Pick<SyncUnit, 'key' | 'h' | 'v' | 'at'>[] {
    const upTo = hi === null ? '' : 'AND key <= :hi';
    const sql = `SELECT key, h, v, at FROM sync_units WHERE kind = :kind AND key > :lo ${upTo} ORDER BY key
      LIMIT +:limit`;
    return this.db.all(sql, { kind, lo, hi, limit });
  }

  /** Of all kinds, oldest first: records removed before that time. */
  tombstones(before = Number.MAX_SAFE_INTEGER, limit = 1000): SyncUnit[] {
    const sql = 'SELECT * FROM sync_units WHERE gone = 1 AND at < ? ORDER BY at LIMIT +?';
    return this.db.all(sql, [before, limit]).map(unitFromRow);
  }

  /** Only while the unit is still the tombstone of that version. */
  forget(kind: string, key: string, v: string): void {
    this.db.run('DELETE FROM sync_units WHERE kind = ? AND key = ? AND v = ? AND gone = 1', [kind, key, v]);
  }

  /** Their hashes have to be taken anew. Without kinds, those of all. */
  stale(kinds?: readonly string[]): void {
    const isMeant = '(:kinds IS NULL OR kind IN (SELECT value FROM json_each(:kinds)))';
    this.db.run(`UPDATE sync_units SET h = :h WHERE h <> '' AND ${isMeant}`, {
      h: staleHash,
      kinds: kinds ? toJson(kinds) : null,
    });
  }

  /** For records that are about to come, or to be stamped, once more. */
  drop(kind: string, keys: readonly string[]): void {
    const sql = 'DELETE FROM sync_units WHERE kind = ? AND key IN (SELECT value FROM json_each(?))';
    this.db.run(sql, [kind, toJson(keys)]);
  }

  /** For records whose removal another tombstone tells already. Other PCs may name their versions until they hear of it. */
  letGo(kind: string, keys: readonly string[]): void {
    const sql = 'DELETE FROM sync_units WHERE kind = ? AND key IN (SELECT value FROM json_each(?)) RETURNING v';
    const highest = new Map<string, number>();
    for (const { v } of this.db.all<{ v: string }>(sql, [kind, toJson(keys)])) {
      const { device = 0, counter = 0 } = parseStamp(v) ?? {};
      highest.set(`${device}`, Math.max(counter, highest.get(`${device}`) ?? 0));
    }
    const kv = new KvStore(this.db);
    for (const [device, counter] of highest)
      if (counter > (kv.get<number>(keptByDevice.letGo, device) ?? 0)) kv.set(keptByDevice.letGo, device, counter, 0);
  }

  /** Whether that version may be one of those. */
  mayBeLetGo(stamp: string): boolean {
    const { device = 0, counter = 0 } = parseStamp(stamp) ?? {};
    return counter <= (new KvStore(this.db).get<number>(keptByDevice.letGo, `${device}`) ?? 0);
  }

  counts(): { units: number; tombstones: number } {
    const row = this.db.get('SELECT count(*) AS units, total(gone = 1) AS tombstones FROM sync_units');
    return { units: Number(row?.units), tombstones: Number(row?.tombstones) };
  }
}

function cursorOf(unit: SyncUnit | undefined): { at: number; src: string; c: number; key: string } {
  if (!unit) return { at: -1, src: '', c: 0, key: '' };
  return { at: unit.at, src: stampSource(unit.v) ?? '', c: parseStamp(unit.v)?.counter ?? 0, key: unit.key };
}

function unitFromRow(row: Row): SyncUnit {
  return {
    kind: String(row.kind),
    key: String(row.key),
    v: String(row.v),
    at: Number(row.at),
    gone: intToBool(row.gone),
    h: String(row.h),
  };
}
