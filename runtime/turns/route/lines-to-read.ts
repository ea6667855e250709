import type { Message } from '../../../common/records/message.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { linesForOthers } from '../input/whose-lines.ts';

/** What the turn will read: what others wrote among the newest lines of its chat, and the agent has not read. */
export function linesToRead(
  services: Services,
  { agent, conversationId, linesWait, wakes }: TurnWork,
  limit: number,
): Message[] {
  if (!conversationId || linesWait) return [];
  const lines = services.chats
    .messages(conversationId, { limit })
    .filter(unreadTest(services, agent.id, conversationId))
    .filter(({ authorId }) => authorId !== agent.id);
  const left = linesForOthers(services, agent.id, conversationId, wakes, lines);
  return lines.filter((line) => !left.includes(line));
}
