import { existsSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { errorText } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';

/** No version can update data from before this one. */
export const oldestSchema = 91;

const damaged = /malformed|not a database|file is encrypted|SQLITE_(?:CORRUPT|NOTADB)/i;

export function hasDataFile(dataDir: string): boolean {
  return existsSync(dataFile(dataDir));
}

/** The version of a company's data, 0 when it says none. */
export function dataSchema(dataDir: string): number | 'unreadable' | 'unknown' {
  let db: Sqlite.Database | undefined;
  try {
    db = new Sqlite(dataFile(dataDir), { readonly: true, fileMustExist: true });
    // A damaged file often opens, and fails only here.
    db.prepare('SELECT count(*) FROM sqlite_master').get();
    if (!db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'meta'").get()) return 0;
    const schema = Number(asObject(db.prepare("SELECT value FROM meta WHERE key = 'schema'").get()).value);
    return Number.isFinite(schema) ? schema : 0;
  } catch (error) {
    const code = String(asObject(error).code ?? '');
    return damaged.test(`${code} ${errorText(error)}`) ? 'unreadable' : 'unknown';
  } finally {
    db?.close();
  }
}

export function knownSchema(dataDir: string): number | undefined {
  const schema = hasDataFile(dataDir) ? dataSchema(dataDir) : undefined;
  return typeof schema === 'number' && schema > 0 ? schema : undefined;
}

export function dataFile(dataDir: string): string {
  return join(dataDir, 'ostrel.db');
}
