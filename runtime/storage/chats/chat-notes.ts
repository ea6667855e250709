import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Database } from '../database.ts';
import type { EventBus } from '../event-bus.ts';

interface Needs {
  db: Database;
  clock: Clock;
  bus: EventBus;
}

export function readChatNotes({ db }: Pick<Needs, 'db'>, conversationId: string): ChatNotes {
  const sql = `SELECT conversation_id AS conversationId, text, version, updated_at AS updatedAt, updated_by AS updatedBy
    FROM chat_notes WHERE conversation_id = ?`;
  return db.get<ChatNotes>(sql, [conversationId]) ?? { conversationId, text: '', version: 0 };
}

/** The last write wins; no older text stays. */
export function writeChatNotes(services: Needs, conversationId: string, text: string, by: string): ChatNotes {
  const updatedAt = services.clock.now();
  services.db.run(
    `INSERT INTO chat_notes (conversation_id, text, version, updated_at, updated_by) VALUES (?, ?, 1, ?, ?)
     ON CONFLICT DO UPDATE SET text = excluded.text, version = version + 1, updated_at = excluded.updated_at,
       updated_by = excluded.updated_by`,
    [conversationId, text, updatedAt, by],
  );
  const notes = readChatNotes(services, conversationId);
  services.db.afterCommit(() =>
    services.bus.emit('notes.updated', { conversationId, version: notes.version, updatedAt }),
  );
  return notes;
}
