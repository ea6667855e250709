import type { Database } from '../../../../database.ts';
import { tasksDefinition } from '../../../baseline/task-tables.ts';

const keptColumns = `id conversation_id message_id parent_id title notes status assignee_kind assignee_id created_by
  priority depends_on done_when widget waiting_on result ledger sort rev client_id created_at updated_at completed_at
  assigned_by private space_id source source_label files`.split(/\s+/);
const droppedColumns = `due_at estimate_min estimate_source spent_ms timer_started_at window prep next_at goal mode
  human_reason attempts started_at`.split(/\s+/);

/** A column that the rebuild does not know would be lost without a word. */
export function requireKnownColumns(db: Database): void {
  const known = [...keptColumns, ...droppedColumns];
  const found = db.all('PRAGMA table_info(tasks)').map((column) => String(column.name));
  const unknown = found.filter((name) => !known.includes(name)).join(', ');
  if (unknown) throw new Error(`Migration 110: tasks has columns this migration does not know (${unknown}).`);
  const missing = known.filter((name) => !found.includes(name)).join(', ');
  if (missing) throw new Error(`Migration 110: tasks lacks columns (${missing}).`);
}

/** Rows keep their rowids, by which the full-text index finds them. */
export function rebuildTasks(db: Database): void {
  const namesDropped = new RegExp(`\\b(?:${droppedColumns.join('|')})\\b`, 'i');
  const indexesAndTriggers = db
    .all<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE tbl_name = 'tasks' AND type IN ('index', 'trigger') AND sql IS NOT NULL",
    )
    .filter(({ sql }) => !namesDropped.test(sql));
  const count = () => db.get('SELECT count(*) AS n FROM tasks')?.n;
  const before = count();

  const columns = ['rowid', ...keptColumns].join(', ');
  db.exec(`
    CREATE TABLE tasks_rebuilt ${tasksDefinition};
    INSERT INTO tasks_rebuilt (${columns}) SELECT ${columns} FROM tasks;
    DROP TABLE tasks;
    ALTER TABLE tasks_rebuilt RENAME TO tasks;`);
  for (const { sql } of indexesAndTriggers) db.exec(sql);
  db.exec(`
    CREATE INDEX IF NOT EXISTS tasks_board ON tasks (status, assignee_kind, "at");
    CREATE INDEX IF NOT EXISTS tasks_at ON tasks ("at") WHERE "at" IS NOT NULL;
    CREATE INDEX IF NOT EXISTS tasks_parent ON tasks (parent_id) WHERE parent_id IS NOT NULL;`);

  const after = count();
  if (after !== before) throw new Error(`Migration 110: ${before} tasks before the rebuild, ${after} after.`);
}
