import type { Task } from '../../../common/records/task.ts';
import type { Database } from '../../storage/database.ts';

/** Of a task what tells whether it changed, without its long columns. */
export interface WorkOutline extends Pick<Task, 'id' | 'kind' | 'status' | 'title' | 'rev' | 'assigneeKind'> {
  parentId: string | null;
  assigneeId: string | null;
  private: 0 | 1;
}

/** All open work, and the finished to-dos of open quests. */
export function workOutlines(db: Database): WorkOutline[] {
  return db.all(
    `SELECT id, kind, status, title, rev, assignee_kind AS assigneeKind, assignee_id AS assigneeId,
       parent_id AS parentId, private
     FROM tasks
     WHERE status IN ('open', 'waiting')
       OR parent_id IN (SELECT id FROM tasks WHERE parent_id IS NULL AND status IN ('open', 'waiting'))`,
  );
}
