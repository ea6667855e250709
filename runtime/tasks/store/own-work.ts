import type { Task } from '../../../common/records/task.ts';
import { taskFromRow } from '../../../common/records/task.ts';
import type { Database } from '../../storage/database.ts';
import { isOpen, timelessLast } from './task-filter.ts';

// What a prompt shows of one agent's open work, which may be thousands of tasks.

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
    ORDER BY t.priority DESC, ${timelessLast}, t.created_at, t.rowid LIMIT +:limit OFFSET +:skip`;
  return {
    first: db.all(sql, { agentId, limit, skip }).map(taskFromRow),
    count: Number(db.get(`SELECT COUNT(*) AS n FROM tasks t WHERE ${loose}`, { agentId })?.n),
  };
}
