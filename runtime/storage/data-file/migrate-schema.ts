import type { Database } from '../database.ts';
import { baseline } from './baseline/baseline.ts';
import { type Migration, runMigration, withForeignKeysOff } from './migration.ts';
import { mainMigrations } from './migrations/main-migrations.ts';
import { oldMigrations } from './migrations/old/old-migrations.ts';
import { isTooOld, tooOldText } from './refusals.ts';
import { currentSchema, metaTable, schemaVersionOf } from './schema-version.ts';

/** Each migration is atomic: after a failure or a kill the next call goes on from the last finished one. */
export function migrateSchema(
  db: Database,
  { until = Number.POSITIVE_INFINITY, more = [] }: { until?: number; more?: Migration[] } = {},
): { from: number; to: number } {
  db.exec(metaTable);
  const from = schemaVersionOf(db);
  if (from > currentSchema) {
    throw new Error(`Database schema ${from} is newer than this app (${currentSchema}). Update the app.`);
  }
  if (isTooOld(from)) throw new Error(tooOldText(from));

  for (const migration of [...(from === 0 ? [baseline] : oldMigrations), ...mainMigrations, ...more]) {
    if (migration.version <= from) continue;
    if (migration.version > until) break;
    if (migration.foreignKeysOff) withForeignKeysOff(db, () => runMigration(db, migration));
    else runMigration(db, migration);
  }
  return { from, to: currentSchema };
}
