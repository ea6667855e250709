import { agentIdsOf } from '../../../common/chats/members.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { isNearbyTurn } from '../../visibility/words-nearby.ts';
import { messageModelHint } from '../chat-model-choice.ts';
import { modelsAway, staysNearbyOn } from '../routing/policy/bond.ts';
import { worksAtHome } from './home-chats.ts';

/** A line that was said to the agent nearby, or that it wrote in answer. */
export function isNearbyLine(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'kv' | 'catalog'>,
  agentId: string,
  line: Message,
): boolean {
  if (line.authorId === agentId)
    // Older lines don't say so themselves.
    return line.meta.toldAtHome === true || (line.runId !== undefined && isNearbyTurn(services.runs.get(line.runId)));
  const { pin } = messageModelHint(services, line, agentId) ?? {};
  return pin !== undefined && staysNearbyOn(services, pin);
}

/** Said to an agent at home alone whose other work goes further. */
export function isForHomeAlone(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'kv' | 'catalog' | 'settings' | 'agents'>,
  line: Message,
): boolean {
  const agents = agentIdsOf(services.chats.members(line.conversationId)).flatMap((id) => services.agents.get(id) ?? []);
  return (
    line.meta.modelHint !== undefined &&
    agents.some((agent) => isNearbyLine(services, agent.id, line) && !worksAtHome(services, agent)) &&
    modelsAway(services)
  );
}
