import type { Database } from '../database.ts';
import { baseline } from './baseline/baseline.ts';
import { type Migration, runMigration, withForeignKeysOff } from './migration.ts';
import { mainMigrations } from './migrations/main-migrations.ts';
import { currentSchema, metaTable, schemaVersionOf } from './schema-version.ts';

export function migrateSchema(
  db: Database,
  { until = Number.POSITIVE_INFINITY, more = [] }: { until?: number; more?: Migration[] } = {},
): { from: number; to: number } {
  db.exec(metaTable);
  const from = schemaVersionOf(db);
  if (from > currentSchema) {
    throw new Error(`Database schema ${from} is newer than this app (${currentSchema}). Update the app.`);
  }

  for (const migration of [baseline, ...mainMigrations, ...more]) {
    if (migration.version <= from) continue;
    if (migration.version > until) break;
    if (migration.foreignKeysOff) withForeignKeysOff(db, () => runMigration(db, migration));
    else runMigration(db, migration);
  }
  return { from, to: currentSchema };
}
