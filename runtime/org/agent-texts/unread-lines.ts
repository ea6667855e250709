import { toJson } from '../../../common/columns.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { noticedLine } from '../../storage/chats/line-conditions.ts';
import { markReadBut, markUnread, unreadTest } from './unread.ts';

type Needs = Pick<Services, 'clock' | 'db' | 'kv' | 'chats'>;

type Reader = Pick<Services, 'db' | 'chats' | 'kv'>;
type Line = Pick<Message, 'id' | 'seq'>;

const mostUnread = 50;

/** The lines that the agent has still to read on this PC, for the one to which it has moved. */
export function unreadLines(services: Reader, agentId: string, chatId: string): string[] {
  const sql = `SELECT id, seq FROM messages m WHERE conversation_id = :chatId AND author_id <> :agentId AND ${noticedLine}
    AND seq > (SELECT read_seq FROM members WHERE conversation_id = :chatId AND member_id = :agentId AND left_at IS NULL)
    ORDER BY seq DESC LIMIT ${mostUnread}`;
  const lines = services.db.all<{ id: string; seq: number }>(sql, { chatId, agentId });
  const unread = lines.filter(unreadTest(services, agentId, chatId));
  return unread.map(({ id }) => id).reverse();
}

/** Whether the agent has answered all of these in turns that are known here, was stopped at it, or is about to on this PC. */
export function areAnswered({ db }: Pick<Services, 'db'>, agentId: string, lines: readonly string[]): boolean {
  // Nothing runs here for another PC: its runs that have not ended are "unknown".
  const sql = `SELECT 1 FROM json_each(:lines) line WHERE NOT EXISTS (SELECT 1 FROM context_items c
    JOIN runs r ON r.id = c.run_id AND (r.status IN ('running', 'done')
      OR EXISTS (SELECT 1 FROM messages m WHERE m.conversation_id = r.conversation_id AND m.run_id = r.id AND m.state = 'stopped'))
    WHERE c.agent_id = :agentId AND c.ref = 'msg:' || line.value)`;
  return lines.length > 0 && !db.get(sql, { agentId, lines: toJson(lines.slice(0, mostUnread)) });
}

/** Whether turns on this PC have answered all that this one was given on another PC, or are about to. */
export function hasSeenToLinesOf({ db }: Pick<Services, 'db'>, agentId: string, runId: string | undefined): boolean {
  const sql = `SELECT min(EXISTS (SELECT 1 FROM context_items o JOIN runs r ON r.id = o.run_id
      WHERE o.agent_id = c.agent_id AND o.conversation_id = c.conversation_id AND o.ref = c.ref
        AND r.id <> c.run_id AND r.device_id IS NULL AND r.status IN ('running', 'done'))) AS areSeenTo
    FROM context_items c WHERE c.agent_id = :agentId AND c.run_id = :runId AND c.ref GLOB 'msg:*'`;
  return runId !== undefined && db.get(sql, { agentId, runId })?.areSeenTo === 1;
}

/** Another PC says that the agent has not read these. Here they may count as read, as all that a new PC gets does. */
export function leaveUnread(services: Services, agentId: string, chatId: string, lines: readonly string[]): void {
  const sql = `SELECT id, seq FROM messages m WHERE conversation_id = :chatId AND id IN (SELECT value FROM json_each(:lines))
    AND NOT EXISTS (SELECT 1 FROM context_items WHERE agent_id = :agentId AND ref = 'msg:' || m.id) ORDER BY seq`;
  const given = { chatId, agentId, lines: toJson(lines.slice(0, mostUnread)) };
  const unshown = services.db.all<Line>(sql, given);
  const isUnread = unreadTest(services, agentId, chatId);
  for (const line of unshown) if (!isUnread(line)) markUnread(services, agentId, chatId, line);
}

/** The agent has nothing more to do with these. */
export function passOver(services: Needs, agentId: string, chatId: string, lines: readonly string[]): void {
  const { db } = services;
  const given = { chatId, lines: toJson(lines) };
  const lastSql = `SELECT max(seq) AS seq FROM messages
    WHERE conversation_id = :chatId AND id IN (SELECT value FROM json_each(:lines))`;
  const last = db.get<{ seq: number | null }>(lastSql, given)?.seq ?? 0;
  const othersSql = `SELECT id, seq FROM messages m WHERE conversation_id = :chatId AND author_id <> :agentId AND ${noticedLine}
    AND id NOT IN (SELECT value FROM json_each(:lines)) AND seq < :last
    AND seq > (SELECT read_seq FROM members WHERE conversation_id = :chatId AND member_id = :agentId AND left_at IS NULL)
    ORDER BY seq`;
  readUpTo(services, agentId, chatId, last, db.all<Line>(othersSql, { ...given, agentId, last }));
}

/** But for what is unread among the `others`. No line changes its place for that: wakes and running turns know it by that. */
export function readUpTo(services: Needs, agentId: string, chatId: string, seq: number, others: readonly Line[]): void {
  const lastSql = 'SELECT id, seq FROM messages WHERE conversation_id = ? AND seq <= ? ORDER BY seq DESC LIMIT 1';
  const last = services.db.get<Line>(lastSql, [chatId, seq]);
  const unread = others.filter(unreadTest(services, agentId, chatId));
  if (last) markReadBut(services, agentId, chatId, last, unread);
}
