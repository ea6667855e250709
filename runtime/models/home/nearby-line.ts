import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { isNearbyTurn } from '../../visibility/words-nearby.ts';
import { messageModelHint } from '../chat-model-choice.ts';
import { staysNearbyOn } from '../routing/policy/bond.ts';

/** A line that was said to the agent nearby, or that it wrote in answer. */
export function isNearbyLine(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'kv' | 'catalog'>,
  agentId: string,
  line: Message,
): boolean {
  if (line.authorId === agentId) return line.runId !== undefined && isNearbyTurn(services.runs.get(line.runId));
  const { pin } = messageModelHint(services, line, agentId) ?? {};
  return pin !== undefined && staysNearbyOn(services, pin);
}
