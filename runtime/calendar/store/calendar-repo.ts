import { humanId, isPersonId } from '../../../common/ids.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import { entryColumns } from '../../../common/records/entry-columns.ts';
import { RowForm } from '../../../common/records/record-of.ts';
import { type Task, taskFromRow } from '../../../common/records/task.ts';
import { unturned } from '../../../common/text/unturned.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';
import type { Database, SqlParams } from '../../storage/database.ts';
import { anyOpen } from '../../storage/task-statuses.ts';
import { insertRow } from '../../storage/write-row.ts';
import { overlaps } from './busy.ts';
import { holderOfCalendar, todoEntry } from './todo-entry.ts';

/** A to-do beside its entry. */
interface TodoRow {
  task: Task;
  row: CalendarEntry;
}

const entryForm = new RowForm(entryColumns);
/** These stay as they were when the entry was made. */
const fixed = ['owner_id', 'kind', 'task_id', 'source_id', 'created_by', 'created_at'];

/** Without it, the system's zone decides which to-dos last all day, and the PC is the owner's. */
interface CalendarPlace {
  zone(): string;
  /** Who sits here, as the records call them. */
  person(): string;
}

/** The table `calendar_events`, and the to-dos with a time, which are read from their tasks each time. */
export class CalendarRepo {
  constructor(
    private readonly db: Database,
    private readonly here?: CalendarPlace,
  ) {}

  get #person(): string {
    return this.here?.person() ?? humanId;
  }

  get(id: string): CalendarEntry | undefined {
    const [entry] = this.#entries('id = ?', [id]);
    if (entry) return entry;
    const task = this.db.get('SELECT * FROM tasks WHERE id = ?', [id]);
    return task && todoEntry(taskFromRow(task), this.here?.zone(), this.#person);
  }

  insert(entry: CalendarEntry): void {
    insertRow(this.db, 'calendar_events', entryForm.store(entry));
  }

  /** False when the row changed or went since `expectedRev` was read. */
  save(entry: CalendarEntry, expectedRev: number): boolean {
    const { id, ...row } = entryForm.store(entry);
    const columns = Object.entries(row).filter(([name]) => !fixed.includes(name));
    const assignments = columns.map(([name]) => `${name} = :${name}`);
    const sql = `UPDATE calendar_events SET ${assignments.join(', ')} WHERE id = :id AND rev = :expectedRev`;
    return this.db.run(sql, { ...Object.fromEntries(columns), id, expectedRev }).changes > 0;
  }

  delete(id: string): boolean {
    return this.db.run('DELETE FROM calendar_events WHERE id = ?', [id]).changes > 0;
  }

  /** The owner's entries, by start. */
  inRange(ownerId: string, from: number, to: number): CalendarEntry[] {
    const todos = this.todosInRange(ownerId, from, to).map(({ row }) => row);
    return [...this.appointments(ownerId, from, to), ...todos].sort(
      (a, b) => a.startAt - b.startAt || a.endAt - b.endAt || compareIds(a, b),
    );
  }

  /** Without those of hidden calendars. */
  appointments(ownerId: string, from: number, to: number): CalendarEntry[] {
    return this.#entries(
      `owner_id = :ownerId AND start_at < :to AND end_at > :from
       AND (source_id = 'local' OR source_id IN (SELECT id FROM calendar_sources WHERE visible = 1))`,
      { ownerId, from, to },
    );
  }

  /** With null, the to-dos of all agents. */
  todosInRange(ownerId: string | null, from: number, to: number): TodoRow[] {
    const person = this.#person;
    const { condition, params } = assigneeOf(ownerId && holderOfCalendar(ownerId, person));
    const rows = this.db.all(
      `SELECT * FROM tasks WHERE kind = 'todo' AND ${condition}
         AND ((status IN ${anyOpen} AND "at" < :to AND "at" > :reachFrom)
           OR (status = 'done' AND completed_at < :to AND completed_at > :reachFrom))
       ORDER BY COALESCE(completed_at, "at"), id`,
      { ...params, to, reachFrom: from - longestDaysMs(1) },
    );
    const zone = this.here?.zone();
    return rows.map(taskFromRow).flatMap((task) => {
      const row = todoEntry(task, zone, person);
      return row && overlaps(row, { startAt: from, endAt: to }) ? { task, row } : [];
    });
  }

  /** Every to-do that the calendar may show now, without those done before a time. */
  shownTodos(doneSince: number): Task[] {
    return this.db
      .all(
        `SELECT * FROM tasks WHERE kind = 'todo'
           AND ((status IN ${anyOpen} AND "at" IS NOT NULL) OR (status = 'done' AND completed_at >= ?))`,
        [doneSince],
      )
      .map(taskFromRow);
  }

  byExternal(sourceId: string, externalId: string): CalendarEntry | undefined {
    return this.#entries('source_id = ? AND external_id = ?', [sourceId, externalId])[0];
  }

  bySource(sourceId: string): CalendarEntry[] {
    return this.#entries('source_id = ? ORDER BY start_at, id', [sourceId]);
  }

  /** The entry with this remote id and its occurrences. */
  bySeries(sourceId: string, seriesId: string): CalendarEntry[] {
    // "`" comes right after "_", so the ids that begin with the series' id and "_" are those between the two.
    return this.#entries(
      `source_id = :sourceId AND (external_id = :seriesId
         OR (external_id >= :seriesId || '_' AND external_id < :seriesId || '\`'))`,
      { sourceId, seriesId },
    );
  }

  /** The owner's visible calendars that could not be read the last time, or were last read before that time. */
  staleSources(ownerId: string, before: number): string[] {
    return this.db
      .all(
        `SELECT id FROM calendar_sources WHERE owner_id = ? AND visible = 1
           AND (status <> 'ok' OR COALESCE(last_sync_at, created_at) < ?)
         ORDER BY created_at, id`,
        [ownerId, before],
      )
      .map((row) => String(row.id));
  }

  /** The rooms that have a calendar here. Each bears the first label of its calendars. */
  roomNames(): Map<string, string> {
    const rows = this.db.all(
      "SELECT owner_id, MIN(label) AS name FROM calendar_sources WHERE owner_id GLOB 'room:*' GROUP BY owner_id",
    );
    return new Map(rows.map((row) => [String(row.owner_id), unturned(row.name)]));
  }

  /** Whether a calendar is kept here for them. */
  owns(ownerId: string): boolean {
    const sql = `SELECT 1 FROM calendar_events WHERE owner_id = :ownerId
      UNION ALL SELECT 1 FROM calendar_sources WHERE owner_id = :ownerId LIMIT 1`;
    return this.db.get(sql, { ownerId }) !== undefined;
  }

  #entries(condition: string, params: SqlParams): CalendarEntry[] {
    return this.db
      .all(`SELECT * FROM calendar_events WHERE ${condition}`, params)
      .map((row) => entryForm.read(row, {}));
  }
}

function assigneeOf(holder: string | null): { condition: string; params: Record<string, string> } {
  if (holder === null) return { condition: "assignee_kind = 'agent'", params: {} };
  // The owner's own to-dos carry no id, and older ones the id "human".
  if (holder === humanId)
    return { condition: "assignee_kind = 'human' AND COALESCE(assignee_id, 'human') = 'human'", params: {} };
  const kind = isPersonId(holder) ? 'human' : 'agent';
  return { condition: `assignee_kind = '${kind}' AND assignee_id = :holder`, params: { holder } };
}

/** By code units, so that every page and PC sorts alike. */
export function compareIds(a: { id: string }, b: { id: string }): number {
  return a.id < b.id ? -1 : Number(a.id > b.id);
}
