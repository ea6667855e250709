import type { Services } from '../../services.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';

const joinedSql = `SELECT 1 FROM context_items WHERE agent_id = :agentId AND conversation_id = :thread AND ${sentBy} IS NOT NULL
  AND kind IN ('tool', 'assistant') AND rowid > (SELECT min(rowid) FROM context_items WHERE agent_id = :agentId AND run_id = :runId) LIMIT 1`;

/**
 * While the PCs could not see each other, both worked for the agent. A turn that began here without what was done there would
 * do it once more: it begins anew, with the whole record.
 */
export function beginTurnAnew({ turns, db }: Services, agentId: string): void {
  const turn = turns.mainTurn(agentId);
  if (!turn || turn.signal.aborted) return;
  const { runId, thread } = turn;
  if (db.get(joinedSql, { agentId, thread, runId })) void turns.takeWork(turn, 'joined');
}
