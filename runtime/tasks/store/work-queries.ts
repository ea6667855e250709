import { jsonList, jsonObject, orNull, textOrUndefined, toJson } from '../../../common/columns.ts';
import type { Part } from '../../../common/list-part.ts';
import { securityOrigin } from '../../../common/records/is-request.ts';
import { type Task, taskFromRow } from '../../../common/records/task.ts';
import { workOrder } from '../../../common/tasks/task-order.ts';
import { unturned } from '../../../common/text/unturned.ts';
import type { Database } from '../../storage/database.ts';
import { anyOpen } from '../../storage/task-statuses.ts';
import { inOrder, isOpen } from './task-filter.ts';

// What is asked of the open work, which may be thousands of tasks, beside the records that `tasks-repo.ts` gives.

const own = `t.assignee_id = :agentId AND +t.assignee_kind = 'agent' AND ${isOpen}`;
const isQuest = `(t.kind = 'quest' OR EXISTS (SELECT 1 FROM tasks WHERE parent_id = t.id))`;
const loose = `${own} AND t.parent_id IS NULL AND NOT ${isQuest}`;

/** The quests that the agent owns or has an open step in. */
export function ownQuestIds(db: Database, agentId: string): string[] {
  const sql = `SELECT DISTINCT IIF(${isQuest}, t.id, t.parent_id) AS id FROM tasks t
    WHERE ${own} AND (t.parent_id IS NOT NULL OR ${isQuest})`;
  return db.all(sql, { agentId }).map(({ id }) => String(id));
}

/** The most pressing of its to-dos outside any quest, or those behind them, and how many it has. */
export function looseTodos(db: Database, agentId: string, limit: number, skip = 0): { first: Task[]; count: number } {
  const sql = `SELECT t.* FROM tasks t WHERE ${loose}
    ORDER BY ${inOrder(workOrder)}, t.rowid LIMIT +:limit OFFSET +:skip`;
  return {
    first: db.all(sql, { agentId, limit, skip }).map(taskFromRow),
    count: Number(db.get(`SELECT COUNT(*) AS n FROM tasks t WHERE ${loose}`, { agentId })?.n),
  };
}

const holds = (task: string) =>
  `(:heldBy IS NULL OR ${task}.assignee_kind <> 'team' AND COALESCE(${task}.assignee_id, 'human') = :heldBy)`;

/** The open quests that somebody holds or has an open step in, and then their open to-dos of no quest. */
export function openRoots(db: Database, heldBy: string | undefined, { limit, skip = 0 }: Part): Task[] {
  const sql = `SELECT t.* FROM tasks t WHERE t.parent_id IS NULL AND ${isOpen} AND (${holds('t')} OR EXISTS (
      SELECT 1 FROM tasks step WHERE step.parent_id = t.id AND step.status IN ${anyOpen} AND ${holds('step')}))
    ORDER BY ${isQuest} DESC, t.status = 'waiting', ${inOrder(workOrder)}, t.rowid
    LIMIT +:limit OFFSET +:skip`;
  return db.all(sql, { heldBy: orNull(heldBy), limit, skip }).map(taskFromRow);
}

/** Read for every agent whenever a turn starts or ends, so it spares the long columns and the views. */
export interface DueWork {
  id: string;
  title: string;
  agentId: string;
  /** The task itself, its quest and its to-dos. */
  familyIds: string[];
}

/** The open tasks of these agents whose time has come and whose to-dos are all closed, most pressing first. */
export function dueWork(db: Database, agentIds: readonly string[], now: number): DueWork[] {
  const rows = db.all(
    `SELECT id, title, assignee_id, parent_id,
       (SELECT json_group_array(id) FROM tasks WHERE parent_id = t.id) AS step_ids
     FROM tasks t
     WHERE assignee_id IN (SELECT value FROM json_each(:agentIds)) AND status = 'open' AND +assignee_kind = 'agent'
       AND COALESCE(t."at", :now) <= :now
       AND NOT EXISTS (SELECT 1 FROM tasks WHERE parent_id = t.id AND +status IN ${anyOpen})
     ORDER BY ${inOrder(workOrder)}`,
    { agentIds: toJson(agentIds), now },
  );
  return rows.map((row) => ({
    id: String(row.id),
    title: unturned(row.title),
    agentId: String(row.assignee_id),
    familyIds: [String(row.id), ...(row.parent_id ? [String(row.parent_id)] : []), ...jsonList<string>(row.step_ids)],
  }));
}

/** Those of these tasks for which anybody has an active reminder. */
export function remindedTaskIds(db: Database, taskIds: readonly string[]): Set<string> {
  const sql = `SELECT task_id FROM schedules
    WHERE kind = 'reminder' AND active = 1 AND task_id IN (SELECT value FROM json_each(?))`;
  return new Set(db.all(sql, [toJson(taskIds)]).map((row) => String(row.task_id)));
}

/** Of a task what tells whether it changed, without its long columns. */
export interface WorkOutline extends Pick<Task, 'id' | 'kind' | 'status' | 'title' | 'rev' | 'assigneeKind'> {
  parentId: string | null;
  assigneeId: string | null;
  private: 0 | 1;
}

/** The long columns that an outline lacks. */
export function workTexts(db: Database, id: string): Partial<Pick<Task, 'notes' | 'doneWhen' | 'ledger'>> {
  const row = db.get('SELECT notes, done_when, ledger FROM tasks WHERE id = ?', [id]);
  return {
    notes: textOrUndefined(row?.notes),
    doneWhen: textOrUndefined(row?.done_when),
    ledger: jsonObject(row?.ledger),
  };
}

const outlines = `SELECT id, kind, status, title, rev, assignee_kind AS assigneeKind, assignee_id AS assigneeId,
  parent_id AS parentId, private FROM tasks`;

/** What an agent asks of the person's permission names what it does for them, and is nobody's work to find. */
const isWork = `source IS NOT '${securityOrigin.source}'`;

/** All open work, and the finished to-dos of open quests. */
export function workOutlines(db: Database): WorkOutline[] {
  return db.all(
    `${outlines} WHERE (status IN ${anyOpen} AND ${isWork})
       OR parent_id IN (SELECT id FROM tasks WHERE parent_id IS NULL AND status IN ${anyOpen})`,
  );
}

/** Those of these tasks that are open quests or loose to-dos, with their to-dos. */
export function workOutlinesOf(db: Database, ids: readonly string[]): WorkOutline[] {
  return db.all(
    `WITH roots AS (SELECT t.id FROM json_each(?) wanted CROSS JOIN tasks t ON t.id = wanted.value
       WHERE t.parent_id IS NULL AND +t.status IN ${anyOpen} AND t.${isWork})
     ${outlines} WHERE id IN roots UNION ALL ${outlines} WHERE parent_id IN roots`,
    [toJson(ids)],
  );
}

/** By member id, as the work router describes what they have on their hands. The owner's count includes the work that nobody has. */
export function openWorkCounts(db: Database): Map<string, number> {
  const rows = db.all<{ who: string; n: number }>(
    `SELECT COALESCE(assignee_id, 'human') AS who, COUNT(*) AS n FROM tasks WHERE status IN ${anyOpen} GROUP BY who`,
  );
  return new Map(rows.map(({ who, n }) => [who, n]));
}

/** Of an agent or a colleague: quests first, then what changed last. */
export function openWorkTitles(db: Database, memberId: string): string[] {
  const sql = `SELECT title FROM tasks WHERE status IN ${anyOpen} AND assignee_id = ?
    ORDER BY kind <> 'quest', updated_at DESC LIMIT 6`;
  return db.all(sql, [memberId]).map(({ title }) => String(title));
}

export function namedChatTitles(db: Database, agentId: string): string[] {
  const sql = `SELECT c.title FROM members m JOIN conversations c ON c.id = m.conversation_id
    WHERE m.member_id = ? AND m.left_at IS NULL AND c.archived_at IS NULL AND c.title_named = 1
      AND NOT EXISTS (SELECT 1 FROM tasks WHERE id = c.id)
    ORDER BY c.last_message_at DESC LIMIT 4`;
  return db.all(sql, [agentId]).map(({ title }) => String(title));
}
