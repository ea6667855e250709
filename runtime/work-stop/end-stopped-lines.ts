import { toJson } from '../../common/columns.ts';
import type { Message } from '../../common/records/message.ts';
import { readSeqOf } from '../org/agent-texts/unread.ts';
import { passOver } from '../org/agent-texts/unread-lines.ts';
import { addressedSeqs } from '../org/delivery/addressed-marks.ts';
import { isMeantFor } from '../org/delivery/meant-for.ts';
import type { Services } from '../services.ts';
import { postStopped } from '../turns/answer/post-turn-answer.ts';
import { noteStopped } from '../turns/end/seen-to.ts';
import { endBegunWork } from './end-stopped-work.ts';

export type EndStoppedLinesNeeds = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'db'
  | 'kv'
  | 'pcs'
  | 'security'
  | 'agents'
  | 'wakes'
  | 'runs'
  | 'chats'
  | 'tasks'
  | 'ownership'
  | 'scheduler'
  | 'turns'
>;

/** Whether a turn was given one of these lines to read. */
export function hasTakenUp({ db }: Pick<Services, 'db'>, runId: string, lines: readonly string[]): boolean {
  const sql = `SELECT 1 FROM context_items WHERE run_id = :runId
    AND ref IN (SELECT 'msg:' || value FROM json_each(:lines)) LIMIT 1`;
  return db.get(sql, { runId, lines: toJson(lines) }) !== undefined;
}

/**
 * The person stopped, on another PC and perhaps long ago, what the agent was at about these lines. What was written to it
 * since goes on. The turns that had taken them up have ended before.
 */
export function endStoppedLines(
  services: EndStoppedLinesNeeds,
  agentId: string,
  chatId: string,
  lines: readonly string[],
): void {
  const { db, chats } = services;
  db.tx(() => {
    endBegunWork(services, { agentId, chatId, isMeant: ({ id }) => hasTakenUp(services, id, lines) });
    if (!chats.isMember(chatId, agentId)) return;
    const unread = chats.messages(chatId, { afterSeq: readSeqOf(services, agentId, chatId) });
    const stopped = unread.filter(({ id }) => lines.includes(id));
    const isAwaited = stopped.some((line) => isFor(services, agentId, line));
    passOver(services, agentId, chatId, lines);
    noteStopped(
      services,
      agentId,
      stopped.map(({ id }) => id),
    );
    if (isAwaited) postStopped(services, { chatId, agentId });
  });
}

function isFor(services: Pick<Services, 'log' | 'kv' | 'chats'>, agentId: string, line: Message): boolean {
  const { conversationId, authorKind, seq } = line;
  const isMeant = authorKind === 'human' && isMeantFor(agentId, services.chats.members(conversationId), line);
  return isMeant || addressedSeqs(services, agentId, conversationId).has(seq);
}
