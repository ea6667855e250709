import { maxUnread } from '../../common/chats/line-news.ts';
import { jsonList, orNull } from '../../common/columns.ts';
import {
  type Conversation,
  conversationFromRow,
  type Member,
  type ReadTimes,
  type Stay,
} from '../../common/records/conversation.ts';
import { ConversationStore } from '../storage/chats/conversation-store.ts';
import { noticedLine, unreadBy } from '../storage/chats/line-conditions.ts';
import type { Database } from '../storage/database.ts';
import { isActiveCeo, openToCeo } from './ceo-chats.ts';

export interface ChatAccess {
  chat: Conversation;
  /** A colleague's own row, while they are a member. */
  member?: Member;
  /** Whatever is told of lines keeps to them, also how many there are: `chats.messagesFor` does. */
  times: ReadTimes;
}

/** Whether the reader reads what was said then. */
export function readsTime({ times }: Pick<ChatAccess, 'times'>, at: number): boolean {
  return times === 'all' || times.some(([joinedAt, leftAt]) => at >= joinedAt && at < leftAt);
}

/** Whether they read all that was said from one time to the other. */
export function readsAll({ times }: Pick<ChatAccess, 'times'>, from: number, to: number): boolean {
  return times === 'all' || times.some(([joinedAt, leftAt]) => from >= joinedAt && to < leftAt);
}

/**
 * The time from which `people p` reads `conversations c`; NULL when the chat is closed to them.
 * Chats, lines, files and tasks all decide by this one expression.
 */
export const readsFrom = `(CASE WHEN p.status = 'revoked' THEN NULL
  WHEN ${isActiveCeo} AND ${openToCeo} THEN 0
  ELSE (SELECT iif(c.settings ->> '$.history' IS 'full', 0, joined_at) FROM members
    WHERE conversation_id = c.id AND member_id = p.id AND left_at IS NULL) END)`;

/** When `people p` has joined `conversations c` before, and below 0 when they have left it. */
const movesOf = '(SELECT moves FROM members WHERE conversation_id = c.id AND member_id = p.id)';

/** Whether `people p` reads what was said in `conversations c` at that time. */
export const readsAt = (time: string) => `(${time} >= ${readsFrom} OR (${readsFrom} IS NOT NULL AND coalesce(
  (SELECT value > 0 FROM json_each(${movesOf}) WHERE abs(value) <= ${time} ORDER BY abs(value) DESC, value LIMIT 1), 0)))`;

export function colleagueReadsAt(db: Database, personId: string, chatId: string, at: number): boolean {
  const sql = `SELECT 1 FROM conversations c, people p WHERE c.id = :chatId AND p.id = :personId AND ${readsAt(':at')}`;
  return db.get(sql, { chatId, personId, at }) !== undefined;
}

/** The same for one of each; nothing for a chat that is missing or closed to the colleague. */
export function colleagueReadsFrom(db: Database, personId: string, chatId: string): number | undefined {
  const sql = `SELECT ${readsFrom} AS "from" FROM conversations c, people p WHERE c.id = ? AND p.id = ?`;
  return db.get<{ from: number | null }>(sql, [chatId, personId])?.from ?? undefined;
}

/** Nothing for a chat that is missing or closed to the colleague. */
export function colleagueChatAccess(db: Database, personId: string, chatId: string): ChatAccess | undefined {
  const sql = `SELECT c.*, ${readsFrom} AS reads_from, ${movesOf} AS moves FROM conversations c, people p WHERE c.id = ? AND p.id = ?`;
  const row = db.get(sql, [chatId, personId]);
  if (typeof row?.reads_from !== 'number') return undefined;
  const chat = conversationFromRow(row);
  const access = { chat, times: timesIn(jsonList(row.moves), row.reads_from) };
  const member = new ConversationStore(db).member(chatId, personId);
  return member && member.leftAt === undefined ? { ...access, member } : access;
}

/** A former stay lasts from a joining to the next move; the last one goes on. */
function timesIn(moves: readonly number[], from: number): ReadTimes {
  if (from === 0) return 'all';
  const stays = moves.flatMap((at, index): Stay[] => (at > 0 ? [[at, Math.abs(moves[index + 1] ?? from)]] : []));
  return [...stays, [from, Number.MAX_SAFE_INTEGER]];
}

/** A CEO who only looks on has nothing unread, and nobody what was said before they last joined. */
export function colleagueUnread(
  db: Database,
  { member, times }: Pick<ChatAccess, 'member' | 'times'>,
): { unread: number; important: number } {
  const from = times === 'all' ? 0 : times.at(-1)?.[0];
  const row =
    member &&
    db.get(
      `SELECT count(*) AS unread, total(important) AS important FROM (
         SELECT m.priority = 'important' AS important FROM members own JOIN messages m USING (conversation_id)
         WHERE conversation_id = ? AND own.member_id = ? AND ${unreadBy('own')} AND m.created_at >= ?
           AND m.author_id <> own.member_id AND ${noticedLine}
         ORDER BY m.seq DESC LIMIT ${maxUnread})`,
      [member.conversationId, member.memberId, orNull(from)],
    );
  return { unread: Number(row?.unread ?? 0), important: Number(row?.important ?? 0) };
}
