import type { Database } from '../database.ts';
import { mainMigrations } from './migrations/main-migrations.ts';

/** The version of the last migration. */
export const currentSchema = Math.max(...mainMigrations.map(({ version }) => version));
/** No migrations lead up from data older than this. */
export const oldestSchema = 91;

export const metaTable = 'CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT';

/** 0 for a new file. */
export function schemaVersionOf(db: Database): number {
  if (!db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'meta'")) return 0;
  const version = Number(db.get("SELECT value FROM meta WHERE key = 'schema'")?.value);
  return Number.isFinite(version) ? version : 0;
}

export function writeSchemaVersion(db: Database, version: number): void {
  db.run("INSERT OR REPLACE INTO meta (key, value) VALUES ('schema', ?)", [String(version)]);
}
