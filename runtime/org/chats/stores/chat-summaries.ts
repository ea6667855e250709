import { chatKind } from '../../../../common/chats/chat-kind.ts';
import { maxUnread } from '../../../../common/chats/line-news.ts';
import { withoutOwn } from '../../../../common/chats/own-in-chat.ts';
import { jsonList, type Row, toJson } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary, Conversation, Member } from '../../../../common/records/conversation.ts';
import { messageFromRow } from '../../../../common/records/message.ts';
import { noticedLine, shownLine, taskDoneForOwner, unreadBy } from '../../../storage/chats/line-conditions.ts';
import type { Database } from '../../../storage/database.ts';
import { anyOpen } from '../../../storage/task-statuses.ts';

export interface ChatWithMembers extends Conversation {
  members: Member[];
}

const lastLineAndWork = `
  SELECT line.*, chat.value AS chat_id,
    EXISTS (SELECT 1 FROM tasks WHERE id = chat.value) AS is_task_room,
    EXISTS (SELECT 1 FROM kv WHERE ns = 'sync.origin'
      AND key IN ('conversations/' || chat.value, 'tasks/' || chat.value)) AS of_company,
    (SELECT count(*) FROM tasks
     WHERE conversation_id = chat.value AND +parent_id IS NULL AND +status IN ${anyOpen}) AS open_tasks,
    (SELECT count(*) > 1 AND count(left_at) = count(*) - 1 FROM members WHERE conversation_id = chat.value) AS deserted,
    (SELECT text FROM drafts WHERE conversation_id = chat.value) AS draft
  FROM json_each(?) chat LEFT JOIN messages line ON line.rowid = (
    SELECT rowid FROM messages m WHERE conversation_id = chat.value AND ${shownLine} ORDER BY seq DESC LIMIT 1)`;

const ownersUnread = `
  SELECT own.conversation_id AS chat_id, (
    SELECT json_array(count(*), count(*) FILTER (WHERE important)) FROM (
      SELECT m.priority = 'important' AS important FROM messages m
      WHERE m.conversation_id = own.conversation_id AND ${unreadBy('own')}
        AND m.author_id <> 'human' AND (${noticedLine} OR ${taskDoneForOwner})
      ORDER BY m.seq DESC LIMIT ${maxUnread})) AS counts
  FROM json_each(?) chat CROSS JOIN members own ON own.conversation_id = chat.value AND own.member_id = 'human'`;

/** The summaries of any number of chats in two statements. */
export function chatSummaries(db: Database, chats: readonly ChatWithMembers[]): ChatSummary[] {
  const rows = byChat(db.all(lastLineAndWork, [toJson(chats.map(({ id }) => id))]));
  const counts = unreadCounts(db, chats);
  return chats.map((chat) => summaryOf(chat, rows.get(chat.id) ?? {}, counts.get(chat.id) ?? {}));
}

function summaryOf(chat: ChatWithMembers, row: Row, { counts }: Row): ChatSummary {
  const [unread = 0, important = 0] = jsonList<number>(counts);
  const settings = withoutOwn(chat.settings);
  const summary: ChatSummary = { ...chat, settings, unread, openTasks: Number(row.open_tasks) };
  if (important > 0) summary.importantUnread = important;
  if (row.id) summary.last = messageFromRow(row);
  if (row.is_task_room) summary.task = true;
  if (row.of_company) summary.ofCompany = true;
  if (row.deserted) summary.deserted = true;
  if (row.draft) summary.draft = String(row.draft);
  return summary;
}

/** Lines are counted for the owner, in rooms and main chats. */
function unreadCounts(db: Database, chats: readonly ChatWithMembers[]): Map<unknown, Row> {
  const behind = chats.flatMap((chat) => {
    const owner = chat.members.find(({ memberId }) => memberId === humanId);
    const counted = owner && owner.readSeq < chat.lastSeq && (chat.settings.room || chatKind(chat) === 'main');
    return counted ? chat.id : [];
  });
  return byChat(behind.length > 0 ? db.all(ownersUnread, [toJson(behind)]) : []);
}

function byChat(rows: Row[]): Map<unknown, Row> {
  return new Map(rows.map((row) => [row.chat_id, row]));
}
