import type { Database } from '../../../storage/database.ts';
import { anyClosed } from '../../../storage/task-statuses.ts';

/**
 * All chats that the member is in, also archived ones and task rooms, and whether somebody else has written since it
 * read. The room of a closed task has no news: whoever gave the task was told how it ended.
 */
export function memberChats(db: Database, memberId: string): { id: string; hasNews: boolean }[] {
  const sql = `SELECT conversation_id AS id, EXISTS (
      SELECT 1 FROM messages l WHERE l.conversation_id = m.conversation_id AND l.seq > m.read_seq
        AND l.author_id <> m.member_id AND l.kind <> 'status' AND l.state <> 'streaming')
      AND NOT EXISTS (SELECT 1 FROM tasks t WHERE t.id = m.conversation_id AND t.status IN ${anyClosed}) AS news
    FROM members m WHERE member_id = ? AND left_at IS NULL`;
  return db.all(sql, [memberId]).map(({ id, news }) => ({ id: String(id), hasNews: news === 1 }));
}
