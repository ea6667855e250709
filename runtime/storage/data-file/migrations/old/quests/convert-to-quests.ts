import { dropUndefined, jsonObject, orNull, toJson } from '../../../../../../common/columns.ts';
import { humanId } from '../../../../../../common/ids.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../../../../common/json.ts';
import { foldText } from '../../../../../../common/text/fold-text.ts';
import { weekMs } from '../../../../../../common/time/durations.ts';
import type { Database } from '../../../../database.ts';
import { KvStore } from '../../../../kv-store.ts';
import { tasksDefinition } from '../../../baseline/task-tables.ts';
import type { OldTask } from './old-task.ts';
import { routineWhen } from './routine-when.ts';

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

const keptColumns = `id conversation_id message_id parent_id title notes status assignee_kind assignee_id created_by
  priority depends_on done_when widget waiting_on result ledger sort rev client_id created_at updated_at completed_at
  assigned_by private space_id source source_label files`.split(/\s+/);
const droppedColumns = `due_at estimate_min estimate_source spent_ms timer_started_at window prep next_at goal mode
  human_reason attempts started_at`.split(/\s+/);

/** A column that the rebuild does not know would be lost without a word. */
function requireKnownColumns(db: Database): void {
  const known = [...keptColumns, ...droppedColumns];
  const found = db.all('PRAGMA table_info(tasks)').map((column) => String(column.name));
  const unknown = found.filter((name) => !known.includes(name)).join(', ');
  if (unknown) throw new Error(`Migration 110: tasks has columns this migration does not know (${unknown}).`);
  const missing = known.filter((name) => !found.includes(name)).join(', ');
  if (missing) throw new Error(`Migration 110: tasks lacks columns (${missing}).`);
}

/** Rows keep their rowids, by which the full-text index finds them. */
function rebuildTasks(db: Database): void {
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

/** What an agent had prepared for a task moves into its notes. */
function appendPreparedNote(db: Database, task: OldTask): void {
  const prep = jsonObject<JsonObject>(task.prep);
  const note = trimmed(prep?.note);
  if (!prep || !note) return;
  const agent = db.get('SELECT name FROM agents WHERE id = ?', [trimmed(prep.by ?? prep.agentId)]);
  const prepared = [`Prepared by ${agent?.name ?? 'an agent'}: ${note}`, ...linkLines(prep.links)].join('\n');
  const notes = [task.notes.trimEnd(), prepared].filter(Boolean).join('\n\n');
  db.run('UPDATE tasks SET notes = ? WHERE id = ?', [notes, task.id]);

  const summary = trimmed(jsonObject<JsonObject>(task.result)?.summary);
  const text = foldText([task.title, notes, task.done_when ?? '', summary].join(' '));
  db.run('DELETE FROM tasks_fts WHERE rowid = (SELECT rowid FROM tasks WHERE id = ?)', [task.id]);
  db.run('INSERT INTO tasks_fts (rowid, task_id, text) SELECT rowid, id, ? FROM tasks WHERE id = ?', [text, task.id]);
}

function linkLines(links: unknown): string[] {
  return (Array.isArray(links) ? links : []).filter(isPlainObject).flatMap((link) => {
    const url = trimmed(link.url);
    return url ? `- [${trimmed(link.label) || url}](${url})` : [];
  });
}

/** Gives each person's to-do its one time and length, and wakes the snoozed ones: their time now does that. */
function planTodos(db: Database, tasks: OldTask[]): void {
  const rings = ringTimes(db);
  const slots = calendarSlots(db);
  for (const task of tasks) {
    if (task.assignee_kind !== 'human') continue;
    const snooze = snoozeOf(task);
    if (snooze) db.run("UPDATE tasks SET status = 'open', waiting_on = NULL WHERE id = ?", [task.id]);
    const slot = slots.get(task.id);
    const at = timeOf(snooze?.until) ?? task.due_at ?? rings.get(task.id) ?? slot?.start ?? windowStart(task.window);
    const minutes = task.estimate_min ?? slot?.minutes;
    db.run('UPDATE tasks SET "at" = ?, minutes = round(?) WHERE id = ?', [orNull(at), orNull(minutes), task.id]);
  }
}

function snoozeOf(task: OldTask): JsonObject | undefined {
  const waiting = jsonObject<JsonObject>(task.waiting_on);
  if (task.status !== 'waiting' || waiting?.on !== 'outside') return undefined;
  const snoozed = typeof waiting.until === 'number' || waiting.why === 'Snoozed' || waiting.why === 'Repeats';
  return snoozed ? waiting : undefined;
}

function ringTimes(db: Database): Map<string, number> {
  const timers = db.all<{ task_id: string; next_at: number | null; spec: string }>(
    `SELECT task_id, next_at, spec FROM schedules
     WHERE kind = 'timer' AND active = 1 AND task_id IS NOT NULL ORDER BY created_at`,
  );
  const rings = new Map<string, number>();
  for (const timer of timers) {
    const at = timer.next_at ?? timeOf(jsonObject<JsonObject>(timer.spec)?.at);
    if (at !== undefined) rings.set(timer.task_id, at);
  }
  return rings;
}

function calendarSlots(db: Database): Map<string, { start: number; minutes: number }> {
  const slots = db.all<{ task_id: string; start: number; minutes: number }>(
    `SELECT task_id, start_at AS start, max(1, round((end_at - start_at) / 60000.0)) AS minutes
     FROM calendar_events WHERE task_id IS NOT NULL ORDER BY updated_at, id`,
  );
  return new Map(slots.map((slot) => [slot.task_id, slot]));
}

/** In this computer's time zone. */
function windowStart(column: string | null): number | undefined {
  const window = jsonObject<JsonObject>(column);
  const date = trimmed(window?.date);
  if (!/^\d{4}-\d\d-\d\d$/.test(date)) return undefined;
  const time = /^\d\d?:\d\d$/.exec(trimmed(window?.notBefore))?.[0] ?? '09:00';
  return timeOf(new Date(`${date}T${time.padStart(5, '0')}`).getTime());
}

function timeOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : undefined;
}

interface Routine {
  id: string;
  owner_id: string;
  conversation_id: string | null;
  title: string;
  spec: string;
  payload: string;
}

/**
 * Routines become an agent's reminders or the owner's scheduled posts; timers and long-finished schedules go. What somebody
 * has paused is not finished.
 */
function convertSchedules(db: Database, now: number): void {
  db.run("DELETE FROM schedules WHERE kind = 'routine' AND owner_id = ? AND conversation_id IS NULL", [humanId]);
  for (const routine of db.all<Routine>("SELECT * FROM schedules WHERE kind = 'routine'")) {
    const { kind, payload } = convertRoutine(routine);
    const { pausedBy } = jsonObject<JsonObject>(routine.payload) ?? {};
    const kept = toJson(dropUndefined({ ...payload, pausedBy }));
    db.run('UPDATE schedules SET kind = ?, payload = ? WHERE id = ?', [kind, kept, routine.id]);
  }
  db.run(
    `DELETE FROM schedules WHERE kind = 'timer' OR (active = 0 AND coalesce(last_at, created_at) < ?
       AND (NOT json_valid(payload) OR payload ->> 'pausedBy' IS NULL))`,
    [now - weekMs],
  );
}

function convertRoutine(routine: Routine): { kind: string; payload: JsonObject } {
  const old = jsonObject<JsonObject>(routine.payload) ?? {};
  const template = isPlainObject(old.template) ? old.template : {};
  const title = trimmed(template.title) || routine.title;
  const notes = trimmed(template.notes);
  if (routine.owner_id === humanId) {
    const body = trimmed(old.body) ? old.body : [title, notes].filter(Boolean).join('\n');
    return { kind: 'message', payload: { body } };
  }
  const when = routineWhen(jsonObject<JsonObject>(routine.spec) ?? {});
  const note = [`Every ${when}: ${title}`, notes, trimmed(old.note)].filter(Boolean).join(' – ');
  return { kind: 'reminder', payload: { note } };
}
