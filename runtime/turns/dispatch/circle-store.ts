import { numberOrUndefined, textOrUndefined, toJson } from '../../../common/columns.ts';
import type { Database } from '../../storage/database.ts';
import { anyOpen } from '../../storage/task-statuses.ts';

const recentRuns = `SELECT * FROM (SELECT * FROM runs ORDER BY rowid DESC LIMIT 1000)
  WHERE ended_at IS NULL OR ended_at >= :since`;

const newestLines = `(SELECT conversation_id, author_id, author_kind, created_at, meta
  FROM messages ORDER BY rowid DESC LIMIT 2000)`;

const isPerson = (id: string) => `(${id} = 'human' OR ${id} GLOB 'per_*')`;

/**
 * Whether somebody from outside the team wrote where one of these agents reads, gave it work, or had some done by it. What a
 * schedule posts in a person's name says nothing of them.
 */
export function heardFromOutside(db: Database, agentIds: readonly string[], since: number): boolean {
  const agents = '(SELECT value FROM json_each(:agentIds))';
  const sql = `SELECT 1 FROM ${newestLines} m JOIN members u ON u.conversation_id = m.conversation_id
      WHERE m.created_at >= :since AND author_kind IN ('human', 'external') AND u.member_id IN ${agents} AND u.left_at IS NULL
        AND m.meta ->> '$.scheduleId' IS NULL
    UNION ALL SELECT 1 FROM tasks WHERE assignee_id IN ${agents} AND status IN ${anyOpen} AND updated_at >= :since
      AND ((created_at >= :since AND ${isPerson('created_by')}) OR EXISTS (SELECT 1 FROM json_each(ledger, '$.changes')
        WHERE value ->> '$.at' >= :since AND ${isPerson("(value ->> '$.by')")}))
    UNION ALL SELECT 1 FROM (${recentRuns}) r JOIN tasks t ON t.id = r.task_id
      WHERE r.agent_id IN ${agents} AND t.status = 'done' AND t.updated_at >= :since AND ${isPerson('t.created_by')}`;
  return db.get(sql, { agentIds: toJson(agentIds), since }) !== undefined;
}

/** Whether a person gave this task, and nobody had begun with it before that time. */
export function isNewFromPerson(db: Database, taskId: string, before: number): boolean {
  const sql = `SELECT 1 FROM tasks WHERE id = :taskId AND ${isPerson('created_by')}
    AND NOT EXISTS (SELECT 1 FROM runs WHERE task_id = :taskId AND started_at < :before)`;
  return db.get(sql, { taskId, before }) !== undefined;
}

/** The agents that wrote where this one reads, or had a hand in these tasks. */
export function colleaguesAround(db: Database, agentId: string, taskIds: readonly string[], since: number): string[] {
  const tasks = 'SELECT * FROM tasks WHERE id IN (SELECT value FROM json_each(:taskIds))';
  const sql = `SELECT id FROM agents WHERE id IN (
    SELECT author_id FROM ${newestLines} m JOIN members u ON u.conversation_id = m.conversation_id
      WHERE m.created_at >= :since AND author_kind = 'agent' AND u.member_id = :agentId AND u.left_at IS NULL
    UNION SELECT created_by FROM (${tasks}) UNION SELECT assigned_by FROM (${tasks}) UNION SELECT assignee_id FROM (${tasks}))`;
  return db.all(sql, { agentId, since, taskIds: toJson(taskIds) }).map(({ id }) => String(id));
}

/** The agents that worked on what this one gave them, and on what those gave on. */
export function workersBelow(db: Database, agentId: string, since: number): string[] {
  const sql = `WITH RECURSIVE given AS MATERIALIZED (
      SELECT DISTINCT r.agent_id AS worker, t.created_by, t.assigned_by FROM (${recentRuns}) r JOIN tasks t ON t.id = r.task_id),
    below(id) AS (SELECT :agentId UNION SELECT worker FROM below JOIN given ON below.id IN (created_by, assigned_by))
    SELECT id FROM below`;
  return db.all(sql, { agentId, since }).map(({ id }) => String(id));
}

/** The newest first. */
export function runsOf(db: Database, agentIds: readonly string[], since: number) {
  const sql = `SELECT id, "trigger", source, task_id, started_at FROM (${recentRuns})
    WHERE agent_id IN (SELECT value FROM json_each(:agentIds)) ORDER BY started_at DESC`;
  return db.all(sql, { agentIds: toJson(agentIds), since }).map((row) => ({
    id: String(row.id),
    reason: String(row.trigger),
    origin: { source: String(row.source), label: '' },
    taskId: textOrUndefined(row.task_id),
    startedAt: numberOrUndefined(row.started_at),
  }));
}
