import { type Conversation, conversationFromRow, type Member } from '../../common/records/conversation.ts';
import { ConversationStore } from '../org/chats/stores/conversation-store.ts';
import { maxUnread, noticedLine } from '../org/chats/stores/line-conditions.ts';
import type { Database } from '../storage/database.ts';
import { isActiveCeo, openToCeo } from './ceo-chats.ts';

export interface ChatAccess {
  chat: Conversation;
  /** A colleague's own row, while they are a member. */
  member?: Member;
  /** Lines created before this time are hidden from the reader. */
  from: number;
}

/**
 * The time from which `people p` reads `conversations c`; NULL when the chat is closed to them.
 * Chats, lines, files and tasks all decide by this one expression.
 */
export const readsFrom = `(CASE WHEN p.status = 'revoked' THEN NULL
  WHEN ${isActiveCeo} AND ${openToCeo} THEN 0
  ELSE (SELECT iif(c.settings ->> '$.history' IS 'full', 0, joined_at) FROM members
    WHERE conversation_id = c.id AND member_id = p.id AND left_at IS NULL) END)`;

/** The same for one of each; nothing for a chat that is missing or closed to the colleague. */
export function personReadsFrom(db: Database, personId: string, chatId: string): number | undefined {
  const sql = `SELECT ${readsFrom} AS "from" FROM conversations c, people p WHERE c.id = ? AND p.id = ?`;
  return db.get<{ from: number | null }>(sql, [chatId, personId])?.from ?? undefined;
}

/** Nothing for a chat that is missing or closed to the colleague. */
export function personChatAccess(db: Database, personId: string, chatId: string): ChatAccess | undefined {
  const sql = `SELECT c.*, ${readsFrom} AS reads_from FROM conversations c, people p WHERE c.id = ? AND p.id = ?`;
  const row = db.get(sql, [chatId, personId]);
  if (typeof row?.reads_from !== 'number') return undefined;
  const access = { chat: conversationFromRow(row), from: row.reads_from };
  const member = new ConversationStore(db).member(chatId, personId);
  return member && member.leftAt === undefined ? { ...access, member } : access;
}

/** A CEO who only looks on has nothing unread. */
export function personUnread(db: Database, { member, from }: ChatAccess): { unread: number; important: number } {
  const row =
    member &&
    db.get(
      `SELECT count(*) AS unread, total(important) AS important FROM (
         SELECT m.priority = 'important' AS important FROM messages m
         WHERE conversation_id = ? AND seq > ? AND created_at >= ? AND author_id <> ? AND ${noticedLine}
         ORDER BY seq DESC LIMIT ${maxUnread})`,
      [member.conversationId, member.readSeq, from, member.memberId],
    );
  return { unread: Number(row?.unread ?? 0), important: Number(row?.important ?? 0) };
}
