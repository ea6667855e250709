import { parseJsonOr, toJson } from '../../common/columns.ts';
import type { Database } from './database.ts';

interface KvEntry<T> {
  key: string;
  value: T | undefined;
  updatedAt: number;
}

// A range of the index, up to a byte that UTF-8 never holds. SQLite's text functions would stop at a NUL in the key.
const underPrefix = "ns = :ns AND key >= :prefix AND key < :prefix || x'ff'";

/** Small JSON state of every service, each under its own namespace. An unreadable value reads as missing. */
export class KvStore {
  constructor(private readonly db: Database) {}

  has(ns: string, key: string): boolean {
    return this.db.get('SELECT 1 FROM kv WHERE ns = ? AND key = ?', [ns, key]) !== undefined;
  }

  /** Which of these keys there are. */
  among(ns: string, keys: readonly string[]): Set<string> {
    const sql = 'SELECT key FROM kv WHERE ns = ? AND key IN (SELECT value FROM json_each(?))';
    return new Set(this.db.all(sql, [ns, toJson(keys)]).map(({ key }) => String(key)));
  }

  get<T = unknown>(ns: string, key: string): T | undefined {
    const row = this.db.get('SELECT value FROM kv WHERE ns = ? AND key = ?', [ns, key]);
    return parseJsonOr<T | undefined>(row?.value, undefined);
  }

  set(ns: string, key: string, value: unknown, at: number): void {
    this.db.run(
      `INSERT INTO kv (ns, key, value, updated_at) VALUES (?, ?, ?, ?)
       ON CONFLICT (ns, key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
      [ns, key, toJson(value), at],
    );
  }

  toDisk(): void {
    this.db.toDisk();
  }

  /** Several changes in one transaction, which takes hardly longer than one of them. */
  together<Result>(work: () => Result): Result {
    return this.db.tx(work);
  }

  /** Writes only when the key is absent, and says whether it did. */
  insert(ns: string, key: string, value: unknown, at: number): boolean {
    const sql = 'INSERT INTO kv (ns, key, value, updated_at) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING';
    return this.db.run(sql, [ns, key, toJson(value), at]).changes > 0;
  }

  delete(ns: string, key: string): boolean {
    return this.db.run('DELETE FROM kv WHERE ns = ? AND key = ?', [ns, key]).changes > 0;
  }

  deleteOlder(ns: string, than: number): void {
    this.db.run('DELETE FROM kv WHERE ns = ? AND updated_at < ?', [ns, than]);
  }

  list<T = unknown>(ns: string, prefix = ''): KvEntry<T>[] {
    return this.db
      .all(`SELECT key, value, updated_at FROM kv WHERE ${underPrefix} ORDER BY key`, { ns, prefix })
      .map((row) => ({
        key: String(row.key),
        value: parseJsonOr<T | undefined>(row.value, undefined),
        updatedAt: Number(row.updated_at),
      }));
  }

  keys(ns: string, prefix = ''): string[] {
    const rows = this.db.all(`SELECT key FROM kv WHERE ${underPrefix} ORDER BY key`, { ns, prefix });
    return rows.map(({ key }) => String(key));
  }

  deletePrefix(ns: string, prefix: string): number {
    return this.db.run(`DELETE FROM kv WHERE ${underPrefix}`, { ns, prefix }).changes;
  }
}
