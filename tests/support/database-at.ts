import { onTestFinished } from 'vitest';
import { baseline } from '../../runtime/storage/data-file/baseline/baseline.ts';
import { migrateSchema } from '../../runtime/storage/data-file/migrate-schema.ts';
import { currentSchema, oldestSchema, writeSchemaVersion } from '../../runtime/storage/data-file/schema-version.ts';
import { Database } from '../../runtime/storage/database.ts';

const laterColumns = {
  split_groups: 'parent_session',
  accounts: 'credits extra_usage this_pc_only',
  splits: 'temperature chat gathered_at',
  wakes: 'mail_origin',
  runs: 'mail_origin cached_tokens model_calls cache_write_tokens',
  secrets: 'uses',
  secret_groups: 'uses',
  media: 'preview_file_id preview_state',
  engine_sessions: 'cost_total cost_ref folded_at compacted_at',
  agents: 'homes',
  context_items: 'pc changed',
  tasks: 'files kind "at" minutes',
};
const formerTaskColumns = `due_at INTEGER, goal TEXT, mode TEXT, human_reason TEXT, attempts INTEGER, started_at INTEGER,
  estimate_min INTEGER, estimate_source TEXT, spent_ms INTEGER, timer_started_at INTEGER, window TEXT, prep TEXT`;

/** An empty database of that schema version, closed when the test ends. */
export function databaseAt(version = currentSchema, file = ':memory:'): Database {
  const db = new Database(file);
  onTestFinished(() => void (db.raw.open && db.close()));
  if (version < baseline.version) makeOldestSchema(db);
  migrateSchema(db, { until: version });
  return db;
}

/** The baseline with everything taken back that came after the oldest schema that can still be upgraded. */
function makeOldestSchema(db: Database): void {
  migrateSchema(db, { until: baseline.version });
  db.exec(`
    DROP TRIGGER context_items_changed_insert; DROP TRIGGER context_items_changed_update; DROP TABLE context_seq;
    DROP INDEX context_items_changed; DROP INDEX media_preview_file;
    DROP INDEX tasks_board; DROP INDEX tasks_at; DROP INDEX tasks_parent;`);
  for (const [table, columns] of Object.entries(laterColumns)) {
    for (const column of columns.split(' ')) db.exec(`ALTER TABLE ${table} DROP COLUMN ${column}`);
  }
  for (const column of formerTaskColumns.split(',')) db.exec(`ALTER TABLE tasks ADD COLUMN ${column}`);
  db.exec(`
    CREATE INDEX tasks_board ON tasks (status, assignee_kind, due_at);
    CREATE TABLE day_briefings (day TEXT PRIMARY KEY);
    CREATE TABLE task_estimates (task_id TEXT REFERENCES tasks(id));`);
  writeSchemaVersion(db, oldestSchema);
}
