import { toJson } from '../../../common/columns.ts';
import type { Message } from '../../../common/records/message.ts';
import { markUnread, unreadTest } from '../../org/agent-texts/unread.ts';
import { readUpTo } from '../../org/agent-texts/unread-lines.ts';
import type { Services } from '../../services.ts';
import { noticedLine } from '../../storage/chats/line-conditions.ts';
import { linesInChat, type ToldLines } from './left-lines.ts';

type Line = Pick<Message, 'id' | 'seq'>;

/** Older lines were read long ago, and hardly anybody writes in their chats. */
const linesLookedAt = 5000;
/** Each answer from a colleague's PC is looked at soon after it has come, and all lines of an old company would take long. */
const answersAmong = 20_000;

/**
 * Each PC counts a chat's lines by itself, so how far the agent has read is told by its record, and from a colleague's PC by
 * its answers. Else it would take all that it has answered on the other PC for new. A line that it has not read may stand
 * before others that it has: it is left unread there.
 * `cutRuns`: what these turns had read is still to be answered. Of a turn of this PC that did not come through, its end has
 * settled what counts as read, and of one on another PC `left` says it, once that PC can be asked.
 * `read`: what it has read at the company, whose record a member's PC has only in part.
 */
export function takeUpReading(
  services: Services,
  agentId: string,
  { cutRuns = [], left = [], read = [] }: { cutRuns?: readonly string[] } & Partial<ToldLines> = {},
): void {
  const { db } = services;
  const shownSql = `SELECT m.id, m.conversation_id AS chatId, m.seq, answeredIn IS NOT NULL AS isAnswer FROM
      (SELECT * FROM (SELECT substr(ref, 5) AS id, NULL AS answeredIn FROM context_items WHERE agent_id = :agentId
         AND ref GLOB 'msg:*' AND coalesce(run_id, '') NOT IN (SELECT value FROM json_each(:cutRuns))
         AND NOT EXISTS (SELECT 1 FROM runs WHERE id = run_id AND device_id IS NULL AND status <> 'done') ORDER BY rowid DESC LIMIT ${linesLookedAt})
       UNION SELECT value, NULL FROM json_each(:read)
       UNION SELECT meta ->> '$.readThere', conversation_id FROM messages
         WHERE rowid > (SELECT max(rowid) FROM messages) - ${answersAmong} AND author_id = :agentId
         AND meta LIKE '%"readThere"%') shown
    JOIN messages m ON m.id = shown.id AND m.conversation_id = coalesce(answeredIn, m.conversation_id)
      AND m.id NOT IN (SELECT value FROM json_each(:left))`;
  const shown = db.all<{ id: string; chatId: string; seq: number; isAnswer: 0 | 1 }>(shownSql, {
    agentId,
    cutRuns: toJson(cutRuns),
    left: toJson(left),
    read: toJson(read),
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
