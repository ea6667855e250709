import type { Database } from '../../storage/database.ts';

const chatsOf = `SELECT c.id FROM members u JOIN conversations c ON c.id = u.conversation_id
  WHERE u.member_id = :agentId AND u.left_at IS NULL AND c.last_message_at >= :since`;

const isPerson = (id: string) => `(${id} = 'human' OR ${id} GLOB 'per_*')`;

/** Whether somebody from outside the team wrote where the agent reads, or gave it work. */
export function heardFromOutside(db: Database, agentId: string, since: number): boolean {
  const sql = `SELECT 1 FROM messages WHERE conversation_id IN (${chatsOf})
      AND author_kind IN ('human', 'external') AND created_at >= :since
    UNION ALL SELECT 1 FROM tasks WHERE assignee_id = :agentId AND updated_at >= :since
      AND ((created_at >= :since AND ${isPerson('created_by')}) OR EXISTS (SELECT 1 FROM json_each(ledger, '$.changes')
        WHERE value ->> '$.at' >= :since AND ${isPerson("(value ->> '$.by')")}))`;
  return db.get(sql, { agentId, since }) !== undefined;
}

/** The agents that wrote where this one reads, or had a hand in these tasks. */
export function colleaguesAround(db: Database, agentId: string, taskIds: readonly string[], since: number): string[] {
  const tasks = 'SELECT * FROM tasks WHERE id IN (SELECT value FROM json_each(:taskIds))';
  const sql = `SELECT id FROM agents WHERE id IN (
    SELECT author_id FROM messages WHERE conversation_id IN (${chatsOf}) AND author_kind = 'agent' AND created_at >= :since
    UNION SELECT created_by FROM (${tasks}) UNION SELECT assigned_by FROM (${tasks}) UNION SELECT assignee_id FROM (${tasks}))`;
  return db.all(sql, { agentId, since, taskIds: JSON.stringify(taskIds) }).map(({ id }) => String(id));
}
