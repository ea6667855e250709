import { jsonList, textOrUndefined } from '../../../../common/columns.ts';
import { wordsLine } from '../../../storage/chats/line-conditions.ts';
import type { Database } from '../../../storage/database.ts';

export interface QuietRow {
  chatId: string;
  seq: number;
  authorId: string;
  mentions: string[];
  /** The author of the line it replies to. */
  replyAuthor?: string;
}

/** The silent lines of people and outside members that an agent has not read, newest first. */
export function quietLinesQuery(db: Database, agentId: string, since: number, limit: number): QuietRow[] {
  const rows = db.all(
    `SELECT m.conversation_id, m.seq, m.author_id, m.mentions,
       (SELECT author_id FROM messages WHERE id = m.reply_to) AS reply_author
     FROM members me CROSS JOIN messages m ON m.conversation_id = me.conversation_id AND m.seq > me.read_seq
     WHERE me.member_id = ? AND me.left_at IS NULL AND m.silent = 1 AND m.state = 'final'
       AND ${wordsLine} AND m.author_kind IN ('human', 'external') AND m.created_at >= ?
       AND json_type(m.meta, '$.call') IS NOT 'object'
     ORDER BY m.created_at DESC, m.conversation_id, m.seq DESC LIMIT +?`,
    [agentId, since, limit],
  );
  return rows.map((row) => ({
    chatId: String(row.conversation_id),
    seq: Number(row.seq),
    authorId: String(row.author_id),
    mentions: jsonList<string>(row.mentions),
    replyAuthor: textOrUndefined(row.reply_author),
  }));
}
