import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import type { Database } from '../../../storage/database.ts';

/** No index leads by time, so only the end of each chat is read. */
export const linesRead = 2000;

/** What others have said aloud to a person in the agent's open chats, newest first. Their own talks stay theirs. */
export function linesToldSince(db: Database, since: number, agentId: string, limit: number): Message[] {
  const sql = `SELECT m.* FROM conversations c CROSS JOIN messages m ON m.conversation_id = c.id
    WHERE c.archived_at IS NULL AND c.last_message_at >= :since
      AND EXISTS (SELECT 1 FROM members WHERE conversation_id = c.id AND kind = 'human' AND left_at IS NULL)
      AND EXISTS (SELECT 1 FROM members WHERE conversation_id = c.id AND member_id = :agentId AND left_at IS NULL)
      AND m.seq > c.last_seq - ${linesRead} AND m.created_at >= :since
      AND m.author_kind = 'agent' AND m.author_id <> :agentId
      AND m.kind = 'text' AND m.silent = 0 AND m.state = 'final' AND trim(m.body, char(32, 9, 10, 13)) <> ''
    ORDER BY m.created_at DESC, m.rowid DESC LIMIT +:limit`;
  return db.all(sql, { since, agentId, limit }).map(messageFromRow);
}
