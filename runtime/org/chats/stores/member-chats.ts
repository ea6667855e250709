import { wordsLine } from '../../../storage/chats/line-conditions.ts';
import type { Database } from '../../../storage/database.ts';
import { anyClosed } from '../../../storage/task-statuses.ts';

/**
 * All chats that the member is in, also archived ones and task rooms, and whether somebody else has written since it
 * read. The room of a closed task has no news: whoever gave the task was told how it ended. It is over, as an archived chat is.
 */
export function memberChats(db: Database, memberId: string): { id: string; hasNews: boolean; isOver: boolean }[] {
  const sql = `SELECT conversation_id AS id, EXISTS (
      SELECT 1 FROM messages m WHERE m.conversation_id = own.conversation_id AND m.seq > own.read_seq
        AND m.author_id <> own.member_id AND ${wordsLine} AND m.state <> 'streaming') AS news,
      EXISTS (SELECT 1 FROM tasks t WHERE t.id = own.conversation_id AND t.status IN ${anyClosed}) AS closed,
      EXISTS (SELECT 1 FROM conversations c WHERE c.id = own.conversation_id AND c.archived_at IS NOT NULL) AS archived
    FROM members own WHERE member_id = ? AND left_at IS NULL`;
  return db.all(sql, [memberId]).map(({ id, news, closed, archived }) => ({
    id: String(id),
    hasNews: news === 1 && closed === 0,
    isOver: closed === 1 || archived === 1,
  }));
}
