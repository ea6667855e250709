// Read for every agent whenever a turn starts or ends, so it spares the long columns and the views.

import { jsonList, toJson } from '../../../common/columns.ts';
import { unturned } from '../../../common/text/unturned.ts';
import type { Database } from '../../storage/database.ts';
import { timelessLast } from './task-filter.ts';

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
       AND NOT EXISTS (SELECT 1 FROM tasks WHERE parent_id = t.id AND +status IN ('open', 'waiting'))
     ORDER BY priority DESC, ${timelessLast}, created_at`,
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
