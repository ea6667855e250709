// What somebody outside the company reads: the chats that they are in, from the day they came.
import type { Database } from '../storage/database.ts';

const readsFrom = `iif(c.settings ->> '$.history' IS 'full', 0, joined_at)`;
const membership = `members JOIN conversations c ON c.id = conversation_id AND member_id = ? AND left_at IS NULL`;

export function outsiderReadsFrom(db: Database, memberId: string, chatId: string): number | undefined {
  const row = db.get(`SELECT ${readsFrom} AS at FROM ${membership} WHERE c.id = ?`, [memberId, chatId]);
  return typeof row?.at === 'number' ? row.at : undefined;
}

export function outsiderMaySeeFile(db: Database, memberId: string, fileId: string): boolean {
  const sql = `SELECT 1 FROM ${membership} JOIN messages m ON m.conversation_id = c.id
    WHERE m.attachments <> '[]' AND instr(m.attachments, ?) AND m.created_at >= ${readsFrom} LIMIT 1`;
  return db.get(sql, [memberId, fileId.toLowerCase()]) !== undefined;
}
