import { toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { tryParseJson } from '../../../common/json.ts';
import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import {
  everybody,
  type MarkedText,
  markedText,
  marksAfterEdit,
  marksOf,
  readLineMarks,
} from '../../../common/text/joined-texts.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Database } from '../database.ts';
import type { EventBus } from '../event-bus.ts';

interface Needs {
  db: Database;
  clock: Clock;
  bus: EventBus;
  pcs: { self(): { id: string } | undefined };
}

export function readChatNotes({ db }: Pick<Needs, 'db'>, conversationId: string): ChatNotes {
  const sql = `SELECT conversation_id AS conversationId, text, version, updated_at AS updatedAt, updated_by AS updatedBy
    FROM chat_notes WHERE conversation_id = ?`;
  return db.get<ChatNotes>(sql, [conversationId]) ?? { conversationId, text: '', version: 0 };
}

/** With what other PCs need to join it with their own. */
export function markedNotes({ text = '', lines }: { text?: unknown; lines?: unknown }, now?: number): MarkedText {
  return markedText(String(text), readLineMarks(tryParseJson(String(lines)), now));
}

/** Nothing that was written until then is joined with these notes. */
export function standOver(db: Database, conversationId: string, until: number): void {
  const sql = `UPDATE chat_notes SET lines = json_patch(lines, json_object('seen', json_object(?, ?))) WHERE conversation_id = ?`;
  db.run(sql, [everybody, until, conversationId]);
}

/** No older text stays. Whoever replaces one has looked at it in the same step. */
export function writeChatNotes(services: Needs, conversationId: string, text: string, by: string): ChatNotes {
  const { db, clock, pcs } = services;
  const updatedAt = clock.now();
  const before = db.get('SELECT text, lines FROM chat_notes WHERE conversation_id = ?', [conversationId]) ?? {};
  const lines = marksAfterEdit(marksOf(markedNotes(before)), text, pcs.self()?.id ?? humanId, updatedAt);
  db.run(
    `INSERT INTO chat_notes (conversation_id, text, version, updated_at, updated_by, lines) VALUES (?, ?, 1, ?, ?, ?)
     ON CONFLICT DO UPDATE SET text = excluded.text, version = version + 1, updated_at = excluded.updated_at,
       updated_by = excluded.updated_by, lines = excluded.lines`,
    [conversationId, text, updatedAt, by, toJson(lines)],
  );
  const notes = readChatNotes(services, conversationId);
  db.afterCommit(() => services.bus.emit('notes.updated', { conversationId, version: notes.version, updatedAt }));
  return notes;
}
