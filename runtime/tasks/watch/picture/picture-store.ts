// What the company picture may read. Every agent can open the picture, so nothing private leaves these queries.
import { numberOrUndefined } from '../../../../common/columns.ts';
import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import { type Task, taskFromRow } from '../../../../common/records/task.ts';
import { linesRead } from '../../../org/chats/stores/told-lines.ts';
import type { Database } from '../../../storage/database.ts';
import { isPrivateTask, privateAgents, privateSpaces } from '../../store/private-work-sql.ts';
import { isOpen } from '../../store/task-filter.ts';
import { pictureLimits } from './picture-limits.ts';

/** After `since`, up to and including `through`. */
export type Span = { since: number; through: number };

const visibleAgents = `SELECT id FROM agents WHERE archived_at IS NULL AND id NOT IN (${privateAgents})`;
const liveMembers = 'FROM members m WHERE m.conversation_id = c.id AND m.left_at IS NULL';

export function visibleTeam(db: Database): { name: string; role: string }[] {
  return db.all(`SELECT name, role FROM agents WHERE id IN (${visibleAgents}) ORDER BY created_at, id`);
}

/** Task rooms and the chats of all agents; no one-to-one chat with a person, and nothing a private agent was in. */
export function isReadableChat(db: Database, chatId: string): boolean {
  const sql = `SELECT 1 FROM conversations c
    WHERE c.id = ? AND (c.space_id IN (${privateSpaces})) IS NOT TRUE
      AND NOT EXISTS (SELECT 1 FROM members WHERE conversation_id = c.id AND member_id IN (${privateAgents}))
      AND EXISTS (SELECT 1 ${liveMembers} AND m.member_id IN (${visibleAgents}))
      AND COALESCE(
        (SELECT NOT (${isPrivateTask}) FROM tasks t WHERE t.id = c.id),
        NOT EXISTS (${visibleAgents} AND id NOT IN (SELECT m.member_id ${liveMembers}))
          AND (SELECT COUNT(*) > 2 OR SUM(m.kind = 'human') = 0 ${liveMembers}))`;
  return db.get(sql, [chatId]) !== undefined;
}

export function firstStreamingAfter(db: Database, time: number): number | undefined {
  const sql = "SELECT MIN(created_at) AS at FROM messages WHERE state = 'streaming' AND created_at > ?";
  return numberOrUndefined(db.get(sql, [time])?.at);
}

/** The newest lines of people and agents, oldest first; whether their chat is readable is left to the caller. */
export function linesIn(db: Database, span: Span): Message[] {
  const sql = `SELECT m.* FROM conversations c CROSS JOIN messages m ON m.conversation_id = c.id
    WHERE (SELECT created_at FROM messages WHERE conversation_id = c.id ORDER BY seq DESC LIMIT 1) > :since
      AND m.seq > c.last_seq - ${linesRead}
      AND m.created_at > :since AND m.created_at <= :through AND m.kind = 'text' AND m.state = 'final'
      AND m.author_kind IN ('human', 'agent') AND trim(m.body, char(9, 10, 13, 32)) <> ''
      AND NOT EXISTS (SELECT 1 FROM tasks t WHERE t.id = m.task_id AND ${isPrivateTask})
    ORDER BY m.created_at DESC, m.seq DESC LIMIT ${pictureLimits.rows}`;
  return db.all(sql, span).map(messageFromRow).reverse();
}

export function tasksChangedIn(db: Database, span: Span): Task[] {
  const inSpan = (column: string) => `(t.${column} > :since AND t.${column} <= :through)`;
  const sql = `SELECT t.* FROM tasks t WHERE NOT (${isPrivateTask})
    AND (${inSpan('created_at')} OR ${inSpan('completed_at')} OR (t.status = 'waiting' AND ${inSpan('updated_at')}))
    ORDER BY t.updated_at DESC LIMIT 80`;
  return db.all(sql, span).map(taskFromRow);
}

/** The open work that the person asked for, or that waits on a person. */
export function openAsks(db: Database): Task[] {
  const sql = `SELECT t.* FROM tasks t WHERE ${isOpen} AND (t.created_by = 'human' OR t.assignee_kind = 'human')
    AND NOT (${isPrivateTask}) ORDER BY t.updated_at DESC LIMIT 30`;
  return db.all(sql).map(taskFromRow);
}
