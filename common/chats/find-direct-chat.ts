import { humanId } from '../ids.ts';
import type { ChatSummary } from '../records/conversation.ts';
import { chatKind } from './chat-kind.ts';
import { directPairOf } from './direct-pair.ts';
import { agentIdsOf } from './members.ts';

/** An agent's main chat with the person: their one-to-one chat, else the oldest in which it is the only agent. */
export function findDirectChat<Chat extends Omit<ChatSummary, 'last'>>(
  chats: readonly Chat[],
  agentId: string,
): Chat | undefined {
  const main = chats.filter((chat) => chat.archivedAt === undefined && !chat.task && chatKind(chat) === 'main');
  const paired = main.find(({ settings, members }) => {
    const pair = directPairOf(settings, members);
    return pair?.includes(humanId) && pair.includes(agentId);
  });
  const alone = main.filter(({ members }) => agentIdsOf(members).join() === agentId);
  return paired ?? alone.sort((a, b) => a.createdAt - b.createdAt)[0];
}
