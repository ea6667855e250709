import { systemId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';

/** Older failures went with an answer that followed them, or stay for good. */
const [itemsLookedAt, linesLookedAt] = [5000, 20_000];

/**
 * A line that says that an answer failed goes once a turn has seen to what that answer was for, also on another PC: its
 * "Retry" would have it done again.
 */
export function removeAnsweredFailures({ db, chats }: Services, agentId: string): void {
  const sql = `WITH read AS MATERIALIZED (SELECT ref, run_id FROM context_items
      WHERE agent_id = :agentId AND ref GLOB 'msg:*' ORDER BY rowid DESC LIMIT ${itemsLookedAt})
    SELECT m.id FROM messages m WHERE m.rowid > (SELECT max(rowid) FROM messages) - ${linesLookedAt}
      AND m.author_id = :agentId AND m.state = 'failed' AND m.body = ''
      AND EXISTS (SELECT 1 FROM read first JOIN read later ON later.ref = first.ref AND later.run_id <> first.run_id
        JOIN runs r ON r.id = later.run_id AND r.status IN ('running', 'done') AND r.conversation_id = m.conversation_id
        WHERE first.run_id = m.run_id)`;
  for (const { id } of db.all<{ id: string }>(sql, { agentId })) chats.removeMessage(id, systemId);
}
