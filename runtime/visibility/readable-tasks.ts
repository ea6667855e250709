import type { Database, SqlValue } from '../storage/database.ts';
import { anyOpen } from '../storage/task-statuses.ts';
import { isActiveCeo } from './ceo-chats.ts';
import { readsFrom } from './chat-access.ts';
import { isPrivateTask } from './private-work-sql.ts';

const originChat = `CASE WHEN t.source GLOB 'chat:*' THEN substr(t.source, 6)
  WHEN COALESCE(t.source, '') = '' THEN t.conversation_id END`;
const ownersOwn = `(t.assignee_kind = 'human' AND COALESCE(t.assignee_id, 'human') = 'human')`;

const readable = `(t.assignee_kind = 'human' AND t.assignee_id = ?) OR t.created_by = ? OR t.assigned_by = ?
  OR EXISTS (SELECT 1 FROM members WHERE conversation_id IN (t.id, t.parent_id) AND member_id = ? AND left_at IS NULL)
  OR EXISTS (SELECT 1 FROM people p WHERE p.id = ? AND ${isActiveCeo} AND NOT (${isPrivateTask})
    AND CASE WHEN ${originChat} IS NULL THEN NOT ${ownersOwn}
      ELSE EXISTS (SELECT 1 FROM conversations c WHERE c.id = ${originChat} AND t.created_at >= ${readsFrom}) END)`;

/**
 * A condition over `tasks t`, with its `?` parameters, that holds for the tasks a colleague may read: those they hold
 * or gave, and those of their task rooms. A CEO also reads the work of the chats they read, and the company's work
 * that comes from no chat; nothing private.
 */
export function readableTasksFilter(personId: string): { sql: string; params: SqlValue[] } {
  return { sql: `(${readable})`, params: Array(5).fill(personId) };
}

/** False for a missing task too. */
export function colleagueCanSeeTask(db: Database, personId: string, task: { id: string }): boolean {
  const { sql, params } = readableTasksFilter(personId);
  return db.get(`SELECT 1 FROM tasks t WHERE t.id = ? AND ${sql}`, [task.id, ...params]) !== undefined;
}

export function openTasksForColleague(db: Database, personId: string, chatId: string): number {
  const { sql, params } = readableTasksFilter(personId);
  const row = db.get(
    `SELECT count(*) AS count FROM tasks t
     WHERE t.conversation_id = ? AND +t.parent_id IS NULL AND +t.status IN ${anyOpen} AND ${sql}`,
    [chatId, ...params],
  );
  return Number(row?.count);
}
