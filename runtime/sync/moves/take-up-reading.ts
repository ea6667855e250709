import { toJson } from '../../../common/columns.ts';
import type { Message } from '../../../common/records/message.ts';
import { markReadBut, markUnread, unreadTest } from '../../org/agent-texts/unread.ts';
import { noticedLine } from '../../org/chats/stores/line-conditions.ts';
import type { Services } from '../../services.ts';

type Needs = Pick<Services, 'clock' | 'db' | 'kv' | 'chats'>;

type Reader = Pick<Services, 'db' | 'chats' | 'kv'>;
type Line = Pick<Message, 'id' | 'seq'>;

/** Older lines were read long ago, and hardly anybody writes in their chats. */
const linesLookedAt = 5000;
/** Each answer from a colleague's PC is looked at soon after it has come, and all lines of an old company would take long. */
const answersAmong = 20_000;
/** Of more lines in one chat, an agent reads the newest alone. */
const linesInChat = 200;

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
function readUpTo(services: Needs, agentId: string, chatId: string, seq: number, others: readonly Line[]): void {
  const lastSql = 'SELECT id, seq FROM messages WHERE conversation_id = ? AND seq <= ? ORDER BY seq DESC LIMIT 1';
  const last = services.db.get<Line>(lastSql, [chatId, seq]);
  const unread = others.filter(unreadTest(services, agentId, chatId));
  if (last) markReadBut(services, agentId, chatId, last, unread);
}

/**
 * Each PC counts a chat's lines by itself, so how far the agent has read is told by its record, and from a colleague's PC by
 * its answers. Else it would take all that it has answered on the other PC for new. A line that it has not read may stand
 * before others that it has: it is left unread there.
 * `cutRuns`: what these turns had read is still to be answered. Of a turn of this PC that did not come through, its end has
 * settled what counts as read, and of one on another PC `left` says it, once that PC can be asked.
 */
export function takeUpReading(
  services: Services,
  agentId: string,
  { cutRuns = [], left = [] }: { cutRuns?: readonly string[]; left?: readonly string[] } = {},
): void {
  const { db } = services;
  const shownSql = `SELECT m.id, m.conversation_id AS chatId, m.seq, isAnswer FROM
      (SELECT * FROM (SELECT substr(ref, 5) AS id, 0 AS isAnswer FROM context_items WHERE agent_id = :agentId
         AND ref GLOB 'msg:*' AND coalesce(run_id, '') NOT IN (SELECT value FROM json_each(:cutRuns))
         AND NOT EXISTS (SELECT 1 FROM runs WHERE id = run_id AND device_id IS NULL AND status <> 'done') ORDER BY rowid DESC LIMIT ${linesLookedAt})
       UNION SELECT meta ->> '$.readThere', 1 FROM messages
         WHERE rowid > (SELECT max(rowid) FROM messages) - ${answersAmong} AND author_id = :agentId
         AND meta LIKE '%"readThere"%') shown
    JOIN messages m ON m.id = shown.id AND m.id NOT IN (SELECT value FROM json_each(:left))`;
  const shown = db.all<{ id: string; chatId: string; seq: number; isAnswer: 0 | 1 }>(shownSql, {
    agentId,
    cutRuns: toJson(cutRuns),
    left: toJson(left),
  });
  const isShown = new Set(shown.map(({ id }) => id));
  const [lastShown, answeredUpTo] = [new Map<string, number>(), new Map<string, number>()];
  for (const { chatId, seq, isAnswer } of shown) {
    lastShown.set(chatId, Math.max(seq, lastShown.get(chatId) ?? 0));
    if (isAnswer) answeredUpTo.set(chatId, Math.max(seq, answeredUpTo.get(chatId) ?? 0));
  }

  const earlierSql = `SELECT id, seq FROM messages m WHERE conversation_id = :chatId AND author_id <> :agentId AND ${noticedLine}
    AND seq < :seq AND seq > max(:answered, :seq - ${linesInChat},
      (SELECT read_seq FROM members WHERE conversation_id = :chatId AND member_id = :agentId AND left_at IS NULL))
    ORDER BY seq`;
  // Its own lines that follow are no news either.
  const nextSql = 'SELECT min(seq) AS seq FROM messages WHERE conversation_id = ? AND seq > ? AND author_id <> ?';
  db.tx(() => {
    for (const [chatId, seq] of lastShown) {
      const answered = answeredUpTo.get(chatId) ?? 0;
      const earlier = db.all<Line>(earlierSql, { chatId, agentId, seq, answered });
      const next = db.get<{ seq: number | null }>(nextSql, [chatId, seq, agentId])?.seq;
      const others = earlier.filter(({ id }) => !isShown.has(id) && !left.includes(id));
      readUpTo(services, agentId, chatId, next ? next - 1 : Number.MAX_SAFE_INTEGER, others);
    }
    for (const line of left.flatMap((id) => services.chats.message(id) ?? []))
      if (!unreadTest(services, agentId, line.conversationId)(line))
        markUnread(services, agentId, line.conversationId, line);
  });
}
