// What other services keep about a chat and its lines.
import { orNull, parseJsonOr } from '../../../../common/columns.ts';
import type { Conversation } from '../../../../common/records/conversation.ts';
import type { Database } from '../../../storage/database.ts';

export const blockStateNamespace = 'block_state';
export const appFilesNamespace = 'app_files';

// Keys of both namespaces begin with a line's id and a colon.
const ofChatLine = `EXISTS (SELECT 1 FROM messages WHERE id = substr(kv.key, 1, instr(kv.key, ':') - 1) AND conversation_id = ?)`;

/** Tasks outlive their chat, and so do reminders, which keep its name. Gives the ids of what changed. */
export function detachWork(
  db: Database,
  chat: Conversation,
  name: string,
  now: number,
): { taskIds: string[]; scheduleIds: string[] } {
  const tasks = db.all(
    `UPDATE tasks SET space_id = COALESCE(?, space_id), message_id = NULL, conversation_id = NULL, rev = rev + 1,
       updated_at = ? WHERE conversation_id = ? RETURNING id`,
    [orNull(chat.spaceId), now, chat.id],
  );
  const schedules = db.all(
    `UPDATE schedules SET conversation_id = iif(task_id IS NULL, conversation_id, NULL),
       payload = iif(task_id IS NULL, json_set(coalesce(payload, '{}'), '$.chatGone', ?), payload)
     WHERE conversation_id = ? AND kind <> 'message' RETURNING id`,
    [name, chat.id],
  );
  return { taskIds: tasks.map(({ id }) => String(id)), scheduleIds: schedules.map(({ id }) => String(id)) };
}

/** The wakes for its tasks stay too. */
export function detachWakes(db: Database, chatId: string): void {
  db.run('UPDATE wakes SET conversation_id = NULL WHERE conversation_id = ? AND task_id IS NOT NULL', [chatId]);
}

/** Deletes what the blocks of a chat's lines have stored, and gives the values of their `app_files` entries. */
export function takeBlockData(db: Database, chatId: string): unknown[] {
  db.run(`DELETE FROM kv WHERE ns = ? AND ${ofChatLine}`, [blockStateNamespace, chatId]);
  return db
    .all(`DELETE FROM kv WHERE ns = ? AND ${ofChatLine} RETURNING value`, [appFilesNamespace, chatId])
    .map((row) => parseJsonOr<unknown>(row.value, undefined));
}
