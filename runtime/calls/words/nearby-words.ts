import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { LiveCallState } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { chatModelHintFor } from '../../models/chat-model-choice.ts';
import { nearbyWhere, type WordsBound } from '../../models/helper-calls/bound-words.ts';
import { worksAtHome } from '../../models/home/home-chats.ts';
import { isNearbyLine } from '../../models/home/nearby-line.ts';
import { staysNearbyOn } from '../../models/routing/policy/bond.ts';
import type { Services } from '../../services.ts';

/** What the agent's work knows is for models on this PC or in its network, and the person chose no other helper model. */
export function wordsStayNearby(services: Services, agentId: string): boolean {
  const { agents, settings } = services;
  return worksAtHome(services, agents.get(agentId)) && !pinnedRouting(settings.get().routing, 'decision');
}

/** Where the words of a call with these agents in it may go: no further than those of their work in that chat. */
export function boundCall(services: Services, chatId: string, agentIds: readonly string[]): WordsBound {
  const settings = services.chats.get(chatId)?.settings ?? {};
  const isPickedNearby = (id: string) => {
    const { modelId } = chatModelHintFor(settings, id) ?? {};
    return modelId !== undefined && staysNearbyOn(services, modelId);
  };
  return nearbyWhere(agentIds.some((id) => wordsStayNearby(services, id) || isPickedNearby(id)));
}

export function boundLiveCall(
  services: Services,
  { conversationId, agents }: Pick<LiveCallState, 'conversationId' | 'agents'>,
): WordsBound {
  const present = agents.flatMap(({ agentId, role }) => (role === 'in' ? agentId : []));
  return boundCall(services, conversationId, present);
}

/** Said to an agent's model nearby alone, or written by it. */
export function isForNearby(services: Services, line: Message): boolean {
  const { authorId, authorKind, conversationId } = line;
  const agentIds = services.chats.members(conversationId).flatMap((one) => (one.kind === 'agent' ? one.memberId : []));
  return (authorKind === 'agent' ? [authorId] : agentIds).some((id) => isNearbyLine(services, id, line));
}
