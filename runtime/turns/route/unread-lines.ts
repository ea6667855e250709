import type { Message } from '../../../common/records/message.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';

/** What the turn will read: what others wrote among the newest lines of its chat, and the agent has not read. */
export function unreadLines(
  services: Services,
  { agent, conversationId, linesWait }: TurnWork,
  limit: number,
): Message[] {
  if (!conversationId || linesWait) return [];
  const readSeq = readSeqOf(services, agent.id, conversationId);
  return services.chats
    .messages(conversationId, { limit })
    .filter(({ seq, authorId }) => seq > readSeq && authorId !== agent.id);
}
