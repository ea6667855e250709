// What the person says to a model on this PC or in its network, picked for these words, is for no hosted model. Such turns
// have a context of their own, and a tool that shows chats or turns leaves them out.
import { staysNearby } from '../../common/models/providers.ts';
import type { Message } from '../../common/records/message.ts';
import type { Run } from '../../common/records/run.ts';
import { messageModelHint } from '../models/chat-model-choice.ts';
import { staysNearbyOn } from '../models/routing/policy/bond.ts';
import type { Services } from '../services.ts';

/** Whether what the turn reads leaves the person's network. */
export function goesFurther({ runs, accounts }: Pick<Services, 'runs' | 'accounts'>, runId?: string): boolean {
  const account = accounts.get((runId && runs.get(runId)?.accountId) || '');
  return account !== undefined && !staysNearby(account);
}

export function isNearbyTurn(run: Run | undefined): boolean {
  return run?.route?.apart === true;
}

/** A line that was said to the agent nearby, or that it wrote in answer. */
export function isNearbyLine(
  services: Pick<Services, 'runs' | 'chats' | 'accounts' | 'catalog'>,
  agentId: string,
  line: Message,
): boolean {
  if (line.authorId === agentId) return line.runId !== undefined && isNearbyTurn(services.runs.get(line.runId));
  const { pin } = messageModelHint(services, line, agentId) ?? {};
  return pin !== undefined && staysNearbyOn(services, pin);
}
