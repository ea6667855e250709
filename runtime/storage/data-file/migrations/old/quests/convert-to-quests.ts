import type { Database } from '../../../../database.ts';
import { KvStore } from '../../../../kv-store.ts';
import { convertSchedules } from './convert-schedules.ts';
import type { OldTask } from './old-task.ts';
import { planTodos } from './plan-todos.ts';
import { appendPreparedNote } from './prepared-note.ts';
import { rebuildTasks, requireKnownColumns } from './rebuild-tasks.ts';

const dropLeftovers = `
UPDATE tasks SET waiting_on = json_remove(waiting_on, '$.until') WHERE json_valid(waiting_on);
UPDATE tasks SET ledger = json_remove(ledger, '$.stalls') WHERE json_valid(ledger);
DELETE FROM calendar_events WHERE kind <> 'event' OR task_id IS NOT NULL;
DROP TABLE IF EXISTS day_briefings;
DROP TABLE IF EXISTS task_estimates;
DELETE FROM kv WHERE ns = 'day' AND (key = 'stale-asks' OR key GLOB 'planned:*');
`;

/** Trees of tasks become quests with steps, and a person's to-do keeps one time in place of five. */
export function convertToQuests(db: Database): void {
  const now = Date.now();
  requireKnownColumns(db);
  const tasks = db.all<OldTask>('SELECT * FROM tasks');
  rebuildTasks(db);
  flattenTrees(db, tasks);
  // Reads the timers and calendar slots that the steps below delete.
  planTodos(db, tasks);
  for (const task of tasks) appendPreparedNote(db, task);
  db.exec(dropLeftovers);
  convertSchedules(db, now);
  if (tasks.length > 0) new KvStore(db).set('quests', 'converted', tasks.length, now);
}

function flattenTrees(db: Database, tasks: OldTask[]): void {
  const parents = new Map(tasks.map((task) => [task.id, task.parent_id]));
  for (const { id } of tasks) {
    const root = rootOf(id, parents);
    db.run('UPDATE tasks SET parent_id = ? WHERE id = ?', [root === id ? null : root, id]);
  }
  db.run("UPDATE tasks SET kind = 'quest' WHERE parent_id IS NULL AND id IN (SELECT parent_id FROM tasks)");
}

function rootOf(id: string, parents: Map<string, string | null>, met = new Set<string>()): string {
  const parent = parents.get(id);
  met.add(id);
  return parent && parents.has(parent) && !met.has(parent) ? rootOf(parent, parents, met) : id;
}
