import type { Device } from '../../../common/records/device.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { colleaguesOfThread } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import { wordsFor } from '../../visibility/whose-words.ts';
import { travels } from '../ledger/mark-record-changes.ts';

interface LastRow {
  thread: string;
  runId: string;
}

const cutSql = `SELECT conversation_id AS thread, run_id AS runId FROM context_items c
  WHERE agent_id = :agentId AND pc = :pc AND ${travels} AND kind <> 'assistant'
    AND "order" = (SELECT max("order") FROM context_items
      WHERE agent_id = c.agent_id AND conversation_id = c.conversation_id AND pc = c.pc)
    AND NOT EXISTS (SELECT 1 FROM runs WHERE id = c.run_id AND status IN ('done', 'failed', 'interrupted'))
    AND NOT EXISTS (SELECT 1 FROM messages m
      WHERE m.run_id = c.run_id AND m.state <> 'streaming' AND m.created_at >= c.created_at)`;

/** The newest turn of each thread on that PC, unless it had come to its end there. */
export function cutTurns({ db }: Pick<Services, 'db'>, agentId: string, pcId: string): LastRow[] {
  return db.all<LastRow & Record<string, string>>(cutSql, { agentId, pc: pcId });
}

const chatSql = `SELECT m.conversation_id AS id FROM context_items c JOIN messages m ON c.ref = 'msg:' || m.id
  WHERE c.agent_id = :agentId AND c.conversation_id = :thread AND c.run_id = :runId ORDER BY c."order" DESC LIMIT 1`;

/**
 * The PC was removed, and with it went whatever had woken the agent there. Its record tells of a turn that was cut off: the
 * agent goes on with it, for the same people.
 */
export function takeUpCutTurns({ db, wakes }: Pick<Services, 'db' | 'wakes'>, agentId: string, pc: Device): void {
  for (const { thread, runId } of cutTurns({ db }, agentId, pc.id)) {
    const chat = db.get<{ id: string }>(chatSql, { agentId, thread, runId });
    wakes.wake({
      agentId,
      reason: chat ? 'message' : 'event',
      conversationId: chat?.id,
      coalesceKey: `cut:${runId}`,
      wokenBy: wordsFor(colleaguesOfThread(thread)),
      note: `My last turn on ${cleanName(pc.name) || pc.id} was cut off for good when that PC was removed. What I know of it stands above: I finish what is left, and make sure first that nothing is paid, sent or ordered twice.`,
    });
  }
}
