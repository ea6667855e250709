import { orNull } from '../../../common/columns.ts';
import type { Part } from '../../../common/list-part.ts';
import { type Task, taskFromRow } from '../../../common/records/task.ts';
import type { Database } from '../../storage/database.ts';
import { isOpen, timelessLast } from './task-filter.ts';

const holds = (task: string) =>
  `(:heldBy IS NULL OR ${task}.assignee_kind <> 'team' AND COALESCE(${task}.assignee_id, 'human') = :heldBy)`;
const isQuest = "(t.kind = 'quest' OR EXISTS (SELECT 1 FROM tasks WHERE parent_id = t.id))";

/** The open quests that somebody holds or has an open step in, and then their open to-dos of no quest. */
export function openRoots(db: Database, heldBy: string | undefined, { limit, skip = 0 }: Part): Task[] {
  const sql = `SELECT t.* FROM tasks t WHERE t.parent_id IS NULL AND ${isOpen} AND (${holds('t')} OR EXISTS (
      SELECT 1 FROM tasks step WHERE step.parent_id = t.id AND step.status IN ('open', 'waiting') AND ${holds('step')}))
    ORDER BY ${isQuest} DESC, t.status = 'waiting', t.priority DESC, ${timelessLast}, t.sort, t.created_at, t.rowid
    LIMIT +:limit OFFSET +:skip`;
  return db.all(sql, { heldBy: orNull(heldBy), limit, skip }).map(taskFromRow);
}
