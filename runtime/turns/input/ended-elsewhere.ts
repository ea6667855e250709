// Turns on other PCs are not in the journal here. What became of them is told by their lines, and by the agent's record.
import type { Message } from '../../../common/records/message.ts';
import { threadOf } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import { sentBy } from '../ledger/context-item.ts';
import type { Turn } from '../run/turn.ts';

// Joined crosswise, the tables are read in this order: a few rows first, and of the lines only those that follow them.
const stoppedSql = `
  WITH newest AS MATERIALIZED (
    SELECT rowid AS place, run_id, ${sentBy} AS sender, ref, created_at FROM context_items
    WHERE agent_id = :agentId AND conversation_id = :thread ORDER BY "order" DESC LIMIT 200
  ), known AS (
    SELECT min(place) AS place FROM newest CROSS JOIN runs r ON r.id = run_id
    WHERE r.status = 'done' AND r.device_id IS NULL GROUP BY run_id
  ), last AS (
    SELECT run_id, max(created_at) FROM newest
    WHERE sender IS NOT NULL AND place > (SELECT coalesce(max(place), 0) FROM known) GROUP BY sender
  )
  SELECT DISTINCT m.conversation_id AS id FROM last CROSS JOIN newest n ON n.run_id = last.run_id
    CROSS JOIN messages r ON r.id = substr(n.ref, 5)
    CROSS JOIN messages m ON m.conversation_id = r.conversation_id AND m.seq > r.seq
  WHERE n.ref GLOB 'msg:*' AND m.run_id = last.run_id AND m.state = 'stopped'`;

/**
 * The chats in which a person stopped the agent's last turn on another PC. Rows stand in the order in which they came here: once a
 * turn that began behind them has finished, the agent knows.
 */
export function chatsStoppedElsewhere({ db }: Services, { thread, work }: Turn): string[] {
  return db.all<{ id: string }>(stoppedSql, { agentId: work.agent.id, thread }).map(({ id }) => id);
}

/** Whether a turn on another PC has answered since what the last one here left open. */
export function hasAnsweredElsewhere(services: Services, { work, earlier, thread }: Turn): boolean {
  const { agent, conversationId } = work;
  const since = earlier[0]?.startedAt ?? 0;
  const isAnswer = ({ authorId, state, runId, createdAt, meta }: Message) =>
    authorId === agent.id &&
    state === 'final' &&
    createdAt > since &&
    runId !== undefined &&
    isElsewhere(services, runId) &&
    threadOf({ colleagues: meta.behind }) === thread;
  return conversationId !== undefined && services.chats.messages(conversationId).some(isAnswer);
}

function isElsewhere({ runs }: Services, runId: string): boolean {
  const run = runs.get(runId);
  return !run || run.deviceId !== undefined;
}
