// What somebody outside the company reads: the chats that they are in, from the day they came.
import type { Database } from '../storage/database.ts';
import { ceoSeesChat } from './ceo-chats.ts';
import { scriptId } from './colleague-ids.ts';

const readsFrom = `iif(c.settings ->> '$.history' IS 'full', 0, member.joined_at)`;
const membership = `members member JOIN conversations c ON c.id = member.conversation_id
  AND member.member_id = ? AND member.left_at IS NULL`;

/** A script reads what the whole company may read. */
export function outsiderReadsFrom(db: Database, memberId: string, chatId: string): number | undefined {
  if (memberId === scriptId) return ceoSeesChat(db, chatId) ? 0 : undefined;
  const row = db.get(`SELECT ${readsFrom} AS at FROM ${membership} WHERE c.id = ?`, [memberId, chatId]);
  return typeof row?.at === 'number' ? row.at : undefined;
}

export function outsiderMaySeeFile(db: Database, memberId: string, fileId: string): boolean {
  const sql = `SELECT 1 FROM ${membership} JOIN messages m ON m.conversation_id = c.id
    WHERE m.attachments <> '[]' AND instr(m.attachments, ?) AND m.created_at >= ${readsFrom} LIMIT 1`;
  return db.get(sql, [memberId, fileId.toLowerCase()]) !== undefined;
}

/** A connected app gave the file to this turn, such as a mail's attachment. */
export function cameFromApp(db: Database, runId: string, fileId: string): boolean {
  const sql = `SELECT 1 FROM run_items WHERE run_id = ? AND kind = 'tool_result' AND name GLOB 'app.*'
    AND instr(data, ?) LIMIT 1`;
  return db.get(sql, [runId, fileId.toLowerCase()]) !== undefined;
}
