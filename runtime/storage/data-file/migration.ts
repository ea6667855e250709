import type { Database } from '../database.ts';
import { writeSchemaVersion } from './schema-version.ts';

export interface Migration {
  version: number;
  name: string;
  /** A migration that has both runs its `sql` first. */
  sql?: string;
  run?: (db: Database) => void;
  /** For rebuilding a table that others refer to: dropping the old one would otherwise cascade. */
  foreignKeysOff?: boolean;
}

/** All or nothing: the schema version moves in the same transaction as the data. */
export function runMigration(db: Database, migration: Migration): void {
  db.tx(() => {
    const brokenBefore = migration.foreignKeysOff ? new Set(brokenReferences(db)) : undefined;
    if (migration.sql) db.exec(migration.sql);
    migration.run?.(db);
    const broken = brokenBefore ? brokenReferences(db).filter((reference) => !brokenBefore.has(reference)) : [];
    if (broken.length > 0) {
      throw new Error(`Migration ${migration.version} left ${broken.length} broken references (first: ${broken[0]}).`);
    }
    writeSchemaVersion(db, migration.version);
  });
}

/** SQLite ignores the switch inside a transaction, so this must stand outside of one. */
export function withForeignKeysOff(db: Database, step: () => void): void {
  const wasOn = db.get('PRAGMA foreign_keys')?.foreign_keys === 1;
  db.exec('PRAGMA foreign_keys = OFF');
  try {
    step();
  } finally {
    if (wasOn) db.exec('PRAGMA foreign_keys = ON');
  }
}

function brokenReferences(db: Database): string[] {
  return db.all('PRAGMA foreign_key_check').map((row) => `${row.table}#${row.rowid}->${row.parent}/${row.fkid}`);
}
