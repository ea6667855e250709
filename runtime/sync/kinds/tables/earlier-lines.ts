import { humanId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Database } from '../../../storage/database.ts';

/**
 * On a member's PC, the lines of a company's chat are numbered from here on: what was said before the member came may be
 * opened to them later, and then stands below, as read.
 */
const roomBelow = 1_000_000;

const isCompanys = "EXISTS (SELECT 1 FROM kv WHERE ns = 'sync.origin' AND key = 'conversations/' || :chatId)";

/** The place before the first line of a chat that is new here. */
export function placeBeforeFirst(db: Database, chatId: string): number {
  return db.get(`SELECT 1 WHERE ${isCompanys}`, { chatId }) ? roomBelow : 0;
}

/** For chats that came when lines were still numbered from 1. Before anything runs that holds a number. */
export function makeRoomForEarlierLines(db: Database): void {
  const chats = db.all<{ id: string }>(
    `SELECT id FROM conversations WHERE last_seq < ${roomBelow}
       AND id IN (SELECT substr(key, 15) FROM kv WHERE ns = 'sync.origin' AND key GLOB 'conversations/*')`,
  );
  db.tx(() => {
    for (const { id } of chats) {
      db.run(`UPDATE messages SET seq = seq + ${roomBelow} WHERE conversation_id = ?`, [id]);
      db.run(`UPDATE members SET read_seq = read_seq + ${roomBelow} WHERE conversation_id = ?`, [id]);
      db.run(`UPDATE engine_sessions SET cursor_seq = cursor_seq + ${roomBelow} WHERE conversation_id = ?`, [id]);
      db.run(`UPDATE conversations SET last_seq = last_seq + ${roomBelow} WHERE id = ?`, [id]);
    }
  });
}

/** Where lines from before the member was in the chat belong. */
export class EarlierLines {
  /** Whatever was written before is earlier. Never in a chat without room. */
  readonly #before: number;

  constructor(
    private readonly db: Database,
    private readonly chatId: string,
  ) {
    const sql = `SELECT min(joined_at, (SELECT created_at FROM messages
        WHERE conversation_id = :chatId AND seq > ${roomBelow} ORDER BY seq LIMIT 1)) AS at
      FROM members WHERE conversation_id = :chatId AND member_id = '${humanId}' AND ${isCompanys}`;
    this.#before = db.get<{ at: number | null }>(sql, { chatId })?.at ?? 0;
  }

  /** They come in the order in which they were said: each follows those before it, or begins in the middle of the room. */
  placeOf({ createdAt }: Message): number | undefined {
    if (createdAt >= this.#before) return undefined;
    const before = this.#find('created_at <= ? ORDER BY seq DESC', createdAt);
    if (before === undefined) return Math.floor((this.#find('seq > ? ORDER BY seq', 0) ?? roomBelow) / 2) || undefined;
    const isLast =
      'NOT EXISTS (SELECT 1 FROM messages WHERE conversation_id = line.conversation_id AND seq = line.seq + 1)';
    const last = this.#find(`seq >= ? AND ${isLast} ORDER BY seq`, before);
    return last === undefined || last === roomBelow ? undefined : last + 1;
  }

  #find(condition: string, value: number): number | undefined {
    const sql = `SELECT seq FROM messages line WHERE conversation_id = ? AND seq <= ${roomBelow} AND ${condition} LIMIT 1`;
    return this.db.get<{ seq: number }>(sql, [this.chatId, value])?.seq;
  }
}
