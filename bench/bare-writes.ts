// What a line costs the database alone. Each is committed once for each line.
import { indexText } from '../common/text/unparted-words.ts';
import { messageIdFor } from '../runtime/org/chats/lines/message-id.ts';
import type { Database } from '../runtime/storage/database.ts';

export interface BareWrite {
  label: string;
  writeLine(db: Database, chatId: string, seq: number, body: string): void;
}

/** Only the rows that are new: the line's and its full-text row. */
export const lineRows: BareWrite = {
  label: 'bare inserts',
  writeLine(db, chatId, seq, body) {
    const id = messageIdFor(chatId, `c${seq}`);
    const { lastInsertRowid } = db.run(
      `INSERT INTO messages (id, conversation_id, seq, author_id, author_kind, body, created_at)
       VALUES (?, ?, ?, 'human', 'human', ?, ?)`,
      [id, chatId, seq, body, Date.now()],
    );
    const sql = 'INSERT INTO messages_fts (rowid, message_id, conversation_id, text) VALUES (?, ?, ?, ?)';
    db.run(sql, [lastInsertRowid, id, chatId, indexText(body)]);
  },
};

/** With the rows that a sent line changes: its chat, its author's read mark, the agent's last 64 addressed lines. */
export const allRows: BareWrite = {
  label: 'bare writes of all its rows',
  writeLine(db, chatId, seq, body) {
    const row = { chatId, seq, now: Date.now() };
    const marks = JSON.stringify(Array.from({ length: 64 }, (_, back) => seq - back));
    db.run(
      'UPDATE conversations SET last_seq = :seq, last_message_at = :now, updated_at = :now WHERE id = :chatId',
      row,
    );
    lineRows.writeLine(db, chatId, seq, body);
    db.run(`UPDATE members SET read_seq = :seq WHERE conversation_id = :chatId AND member_id = 'human'`, row);
    db.run(
      `INSERT INTO kv (ns, key, value, updated_at) VALUES ('addressed', :chatId, :marks, :now)
       ON CONFLICT DO UPDATE SET value = :marks, updated_at = :now`,
      { ...row, marks },
    );
  },
};
