// What the person says to a model on this PC or in its network, picked for these words, is for no hosted model. Such turns
// have a context of their own, and a tool that shows chats or turns leaves them out.
import { staysNearby } from '../../common/models/providers.ts';
import type { Message } from '../../common/records/message.ts';
import type { Run } from '../../common/records/run.ts';
import { messageModelHint } from '../models/chat-model-choice.ts';
import { staysNearbyOn } from '../models/routing/policy/bond.ts';
import type { Services } from '../services.ts';

/** Whether what the turn reads leaves the person's network. */
export function goesFurther(
  { runs, accounts, catalog }: Pick<Services, 'runs' | 'accounts' | 'catalog'>,
  runId?: string,
): boolean {
  const { accountId = '', model = '' } = (runId && runs.get(runId)) || {};
  const account = accounts.get(accountId);
  return account !== undefined && (!staysNearby(account) || catalog.get(model)?.caps.passedOn === true);
}

export function isNearbyTurn(run: Run | undefined): boolean {
  return run?.route?.apart === true;
}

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
