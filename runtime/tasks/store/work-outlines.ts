import { jsonObject, textOrUndefined, toJson } from '../../../common/columns.ts';
import { securityOrigin } from '../../../common/records/is-request.ts';
import type { Task } from '../../../common/records/task.ts';
import type { Database } from '../../storage/database.ts';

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
    `${outlines} WHERE (status IN ('open', 'waiting') AND ${isWork})
       OR parent_id IN (SELECT id FROM tasks WHERE parent_id IS NULL AND status IN ('open', 'waiting'))`,
  );
}

/** Those of these tasks that are open quests or loose to-dos, with their to-dos. */
export function workOutlinesOf(db: Database, ids: readonly string[]): WorkOutline[] {
  return db.all(
    `WITH roots AS (SELECT t.id FROM json_each(?) wanted CROSS JOIN tasks t ON t.id = wanted.value
       WHERE t.parent_id IS NULL AND +t.status IN ('open', 'waiting') AND t.${isWork})
     ${outlines} WHERE id IN roots UNION ALL ${outlines} WHERE parent_id IN roots`,
    [toJson(ids)],
  );
}
