// What other services keep about a chat and its lines.
import { orNull, parseJsonOr } from '../../../../common/columns.ts';
import type { Database } from '../../../storage/database.ts';

export const blockStateNamespace = 'block_state';
export const appFilesNamespace = 'app_files';

// Keys of both namespaces begin with a line's id and a colon.
const ofChatLine = `EXISTS (SELECT 1 FROM messages WHERE id = substr(kv.key, 1, instr(kv.key, ':') - 1) AND conversation_id = ?)`;

/** Gives the ids of the tasks, which outlive their chat. */
export function detachTasks(db: Database, chatId: string, spaceId: string | undefined, now: number): string[] {
  const sql = `UPDATE tasks SET space_id = COALESCE(?, space_id), message_id = NULL, conversation_id = NULL, rev = rev + 1,
    updated_at = ? WHERE conversation_id = ? RETURNING id`;
  return db.all(sql, [orNull(spaceId), now, chatId]).map(({ id }) => String(id));
}

/** Gives the ids of the reminders, which outlive it, too. Those that are about no task keep its name. */
export function detachReminders(db: Database, chatId: string, name: string): string[] {
  const sql = `UPDATE schedules SET conversation_id = iif(task_id IS NULL, conversation_id, NULL),
      payload = iif(task_id IS NULL, json_set(coalesce(payload, '{}'), '$.chatGone', ?), payload)
    WHERE conversation_id = ? AND kind <> 'message' RETURNING id`;
  return db.all(sql, [name, chatId]).map(({ id }) => String(id));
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
