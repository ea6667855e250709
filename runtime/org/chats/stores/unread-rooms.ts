import type { Database } from '../../../storage/database.ts';
import { noticedLine, taskDoneForOwner } from './line-conditions.ts';

/** The ids of the task rooms in which a member has unread lines. */
export function unreadTaskRooms(db: Database, memberId: string): string[] {
  const rows = db.all(
    `SELECT own.conversation_id AS id FROM members own JOIN tasks ON tasks.id = own.conversation_id
     WHERE own.member_id = :memberId AND own.left_at IS NULL AND EXISTS (
       SELECT 1 FROM messages m
       WHERE m.conversation_id = own.conversation_id AND m.seq > own.read_seq AND m.author_id <> :memberId
         AND (${noticedLine} OR (:memberId = 'human' AND ${taskDoneForOwner})))`,
    { memberId },
  );
  return rows.map(({ id }) => String(id));
}
