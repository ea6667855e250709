import type { Services } from '../../services.ts';
import type { Turn } from '../run/turn.ts';

/**
 * Moves the agent's read marks past what a finished turn has dealt with. Lines of another chat that were steered
 * in count only when it spoke there afterwards: else the wake of that chat brings them again, to be answered in their
 * place.
 */
export function markTurnRead(services: Services, turn: Turn): void {
  const { steering, blocks, work } = turn;
  const hasAnswered = (chatId: string) =>
    blocks.posted.has(chatId) ||
    services.chats
      .messages(chatId, { afterSeq: steering.readThrough(chatId) })
      .some(({ runId }) => runId === turn.runId);
  const others = [...(steering.reading?.others.keys() ?? [])].filter(hasAnswered);
  for (const chatId of [work.conversationId ?? [], others].flat())
    markRead(services, work.agent.id, chatId, steering.readThrough(chatId));
}

/** For work that is given up: only the lines it began with. Those that came since get a turn of their own. */
export function markInputRead(
  services: Services,
  { work: { agent, conversationId }, steering: { reading } }: Turn,
): void {
  if (conversationId && reading) markRead(services, agent.id, conversationId, reading.lastSeq);
}

/** An agent need not read its own lines that follow, nor the notices of what became of its steps, which it was told. */
function markRead(services: Services, agentId: string, chatId: string, seq: number): void {
  if (!services.chats.isMember(chatId, agentId)) return;
  let upTo = seq;
  for (const line of services.chats.messages(chatId, { afterSeq: seq })) {
    if (line.authorId !== agentId && line.meta?.status?.details?.agentId !== agentId) break;
    upTo = line.seq;
  }
  services.chats.markRead(chatId, agentId, upTo);
}
