import type { Services } from '../../services.ts';

/** Older lines were read long ago, and hardly anybody writes in their chats. */
const linesLookedAt = 20_000;

/**
 * Each PC counts a chat's lines by itself, so how far the agent has read is told by its record, and from a colleague's PC by its
 * answers. Else it would take all that
 * it has answered on the other PC for new.
 */
export function takeUpReading({ db, chats }: Pick<Services, 'db' | 'chats'>, agentId: string): void {
  const read = db.all<{ chatId: string; seq: number }>(
    `WITH shown AS (
       SELECT * FROM (SELECT substr(ref, 5) AS id FROM context_items WHERE agent_id = :agentId AND ref GLOB 'msg:*'
         ORDER BY rowid DESC LIMIT ${linesLookedAt})
       UNION SELECT meta ->> '$.readThere' FROM messages WHERE author_id = :agentId AND meta LIKE '%"readThere"%')
     SELECT m.conversation_id AS chatId, max(m.seq) AS seq FROM shown JOIN messages m ON m.id = shown.id GROUP BY 1`,
    { agentId },
  );
  // Its own lines that follow are no news either.
  const nextSql = 'SELECT min(seq) AS seq FROM messages WHERE conversation_id = ? AND seq > ? AND author_id <> ?';
  const lastSql = 'SELECT max(seq) AS seq FROM messages WHERE conversation_id = ?';
  db.tx(() => {
    for (const { chatId, seq } of read) {
      const next = db.get<{ seq: number | null }>(nextSql, [chatId, seq, agentId])?.seq;
      const upTo = next ? next - 1 : Number(db.get(lastSql, [chatId])?.seq);
      chats.conversationStore.advanceRead(chatId, agentId, upTo);
    }
  });
}
