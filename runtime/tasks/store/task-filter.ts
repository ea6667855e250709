import { toJson } from '../../../common/columns.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { AssigneeKind, Task, TaskStatus } from '../../../common/records/task.ts';
import { type TaskRank, workOrder } from '../../../common/tasks/task-order.ts';
import type { SqlValue } from '../../storage/database.ts';
import { anyClosed, anyOpen } from '../../storage/task-statuses.ts';
import { readableTasksFilter } from '../../visibility/readable-tasks.ts';

export interface TaskFilter {
  /** The to-dos inside quests too. */
  includeSteps?: boolean;
  conversationId?: string;
  kind?: Task['kind'];
  status?: readonly TaskStatus[];
  assigneeKind?: AssigneeKind;
  assigneeId?: string;
  /** A person or an agent. */
  heldBy?: string;
  createdBy?: string;
  createdSince?: number;
  /** Work that this member gave to someone else: open, unless the filter asks for another. */
  givenBy?: string;
  spaceId?: string;
  readableByColleague?: string;
  search?: string;
  completedSince?: number;
  completedBefore?: number;
  newest?: boolean;
  olderThan?: Pick<Task, 'createdAt' | 'id'>;
  /** All of them, unless it is said. */
  limit?: number;
  /** How many of the list were read before. */
  skip?: number;
}

export const isOpen = `t.status IN ${anyOpen}`;

const ranks: Record<TaskRank, string> = {
  waits: "t.status = 'waiting'",
  time: 'COALESCE(t."at", 9e15)',
  priority: 't.priority DESC',
  place: 't.sort',
  age: 't.created_at',
};

/** Behind ORDER BY. */
export function inOrder(order: readonly TaskRank[]): string {
  return order.map((name) => ranks[name]).join(', ');
}

/** Differs from `assigned_by` where an agent passed a person's request on. */
const lastGiver = "json_extract(t.ledger, '$.givers[#-1]')";
const finishTime = 'COALESCE(t.completed_at, t.updated_at)';

/** The statement that lists by a filter; `match` asks the index for what the filter searches. */
export function listQuery(filter: TaskFilter, match?: string): { sql: string; params: SqlValue[] } {
  const {
    includeSteps,
    conversationId,
    kind,
    status,
    assigneeKind,
    assigneeId,
    heldBy,
    createdBy,
    createdSince,
    givenBy,
    spaceId,
    readableByColleague,
    search: _,
    completedSince,
    completedBefore,
    newest,
    olderThan,
    limit,
    skip,
    ...rest
  } = filter;
  rest satisfies NothingElse;
  const conditions = [includeSteps ? 'TRUE' : 't.parent_id IS NULL'];
  const params: SqlValue[] = [];
  const where = (condition: string, ...values: (SqlValue | undefined)[]) => {
    if (!values.every((value) => value !== undefined)) return;
    conditions.push(`(${condition})`);
    params.push(...values);
  };

  where('t.conversation_id = ?', conversationId);
  where('t.kind = ?', kind);
  if (status?.length) where('t.status IN (SELECT value FROM json_each(?))', toJson(status));
  where('t.assignee_kind = ?', assigneeKind);
  where('t.assignee_id = ?', assigneeId);
  where(`t.assignee_kind <> 'team' AND COALESCE(t.assignee_id, 'human') = ?`, heldBy);
  where('t.created_by = ?', createdBy);
  where('t.created_at >= ?', createdSince);
  const isOfAnyState = status?.length || completedSince !== undefined || completedBefore !== undefined;
  if (givenBy !== undefined && !isOfAnyState) where(isOpen);
  where(
    `? IN (COALESCE(t.assigned_by, t.created_by), ${lastGiver}) AND COALESCE(t.assignee_id, 'human') <> ?`,
    givenBy,
    givenBy,
  );
  where('COALESCE(t.space_id, (SELECT space_id FROM conversations WHERE id = t.conversation_id)) = ?', spaceId);
  if (readableByColleague !== undefined) {
    const readable = readableTasksFilter(readableByColleague);
    where(readable.sql, ...readable.params);
  }
  where('t.rowid IN (SELECT rowid FROM tasks_fts WHERE tasks_fts MATCH ?)', match);
  where(`t.status IN ${anyClosed} AND ${finishTime} >= ?`, completedSince);
  where(`t.status IN ${anyClosed} AND ${finishTime} < ?`, completedBefore);

  where('(t.created_at, t.id) < (?, ?)', olderThan?.createdAt, olderThan?.id);

  const order = orderOf({ completedSince, givenBy, newest });
  return {
    sql: `SELECT t.* FROM tasks t WHERE ${conditions.join(' AND ')} ORDER BY ${order}, t.rowid LIMIT +? OFFSET +?`,
    params: [...params, limit === undefined ? -1 : Math.max(1, Math.floor(limit)), skip ?? 0],
  };
}

function orderOf({ completedSince, givenBy, newest }: TaskFilter): string {
  if (newest) return 't.created_at DESC, t.id DESC';
  if (completedSince !== undefined) return `${finishTime} DESC, t.created_at DESC`;
  if (givenBy !== undefined) return 't.updated_at DESC';
  return `CASE t.status WHEN 'open' THEN 0 WHEN 'waiting' THEN 1 WHEN 'done' THEN 2 ELSE 3 END, ${inOrder(workOrder)}`;
}
