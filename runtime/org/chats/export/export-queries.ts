import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import type { Database } from '../../../storage/database.ts';

const pageSize = 500;
const monthOfLine = `strftime('%Y-%m', created_at / 1000, 'unixepoch')`;

/** A UTC month "YYYY-MM", and between which sequence numbers its lines lie. */
export interface ChatMonth {
  name: string;
  firstSeq: number;
  lastSeq: number;
}

export function chatMonths(db: Database, chatId: string): ChatMonth[] {
  return db.all<ChatMonth>(
    `SELECT ${monthOfLine} AS name, min(seq) AS firstSeq, max(seq) AS lastSeq FROM messages
     WHERE conversation_id = ? AND state <> 'streaming' GROUP BY 1 HAVING name IS NOT NULL ORDER BY 1`,
    [chatId],
  );
}

/** A month's settled lines, a page at a time, so that a long chat is never in memory at once. */
export function* monthPages(
  db: Database,
  chatId: string,
  { name, firstSeq, lastSeq }: ChatMonth,
): Generator<Message[]> {
  const sql = `SELECT * FROM messages WHERE conversation_id = ? AND seq BETWEEN ? AND ? AND state <> 'streaming'
    AND ${monthOfLine} = ? ORDER BY seq LIMIT ${pageSize}`;
  for (let next = firstSeq; ; ) {
    const page = db.all(sql, [chatId, next, lastSeq, name]).map(messageFromRow);
    const last = page.at(-1);
    if (!last) return;
    yield page;
    next = last.seq + 1;
  }
}
