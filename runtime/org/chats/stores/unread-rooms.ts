import { ownSetting } from '../../../../common/chats/own-in-chat.ts';
import { noticedLine, taskDoneForOwner, unreadBy } from '../../../storage/chats/line-conditions.ts';
import type { Database } from '../../../storage/database.ts';

const hasUnread = `EXISTS (
  SELECT 1 FROM messages m
  WHERE m.conversation_id = own.conversation_id AND ${unreadBy('own')} AND m.author_id <> :memberId
    AND (${noticedLine} OR (:memberId = 'human' AND ${taskDoneForOwner})))`;

/** The ids of the task rooms in which a member has unread lines. */
export function unreadTaskRooms(db: Database, memberId: string): string[] {
  return idsOf(db, 'JOIN tasks room ON room.id = own.conversation_id', memberId);
}

/** The ids of the other rooms, those in the archive left out. */
export function unreadChats(db: Database, memberId: string): string[] {
  const join = `JOIN conversations room ON room.id = own.conversation_id AND room.archived_at IS NULL
    AND room.last_seq > own.read_seq AND NOT EXISTS (SELECT 1 FROM tasks WHERE id = room.id)
    AND room.settings ->> ('$."${ownSetting('')}' || :memberId || '".archivedAt') IS NULL`;
  return idsOf(db, join, memberId);
}

/** Whether nothing in the chat waits for them. An agent may be writing its next line there. */
export function hasReadAll(db: Database, chatId: string, memberId: string): boolean {
  const sql = `SELECT 1 FROM members own WHERE own.conversation_id = :chatId AND own.member_id = :memberId AND NOT ${hasUnread}`;
  return db.get(sql, { chatId, memberId }) !== undefined;
}

function idsOf(db: Database, join: string, memberId: string): string[] {
  const sql = `SELECT own.conversation_id AS id FROM members own ${join}
    WHERE own.member_id = :memberId AND own.left_at IS NULL AND ${hasUnread}`;
  return db.all(sql, { memberId }).map(({ id }) => String(id));
}
