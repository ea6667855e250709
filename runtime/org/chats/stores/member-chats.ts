import type { Database } from '../../../storage/database.ts';

/** All chats that the member is in, also archived ones and task rooms, and whether somebody else has written since it read. */
export function memberChats(db: Database, memberId: string): { id: string; hasNews: boolean }[] {
  const sql = `SELECT conversation_id AS id, EXISTS (
      SELECT 1 FROM messages l WHERE l.conversation_id = m.conversation_id AND l.seq > m.read_seq
        AND l.author_id <> m.member_id AND l.kind <> 'status' AND l.state <> 'streaming') AS news
    FROM members m WHERE member_id = ? AND left_at IS NULL`;
  return db.all(sql, [memberId]).map(({ id, news }) => ({ id: String(id), hasNews: news === 1 }));
}
