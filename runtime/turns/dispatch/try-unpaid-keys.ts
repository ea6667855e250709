import { lacksCredit } from '../../../common/models/accounts/blocked.ts';
import { latestPersonLine } from '../../models/chat-model-choice.ts';
import type { Services } from '../../services.ts';
import { isPersonWaiting } from '../answer/answer-rule.ts';
import type { DueWork } from './claim-work.ts';

/**
 * Whoever has topped up a key writes again, and each line of theirs has it tried once. What agents do by themselves leaves it
 * at rest. Says whether there was one to try.
 */
export function tryUnpaidKeys(services: Services, { agent, wakes, conversationId }: DueWork): boolean {
  const { accounts } = services;
  if (!conversationId || !isPersonWaiting(services, agent.id, wakes)) return false;
  const saidAt = latestPersonLine(services, conversationId)?.createdAt ?? 0;
  const unpaid = accounts
    .list()
    .filter((account) => lacksCredit(account) && account.state === 'cooling' && (account.hold?.since ?? 0) < saidAt);
  for (const { id } of unpaid) accounts.tryAgain(id);
  return unpaid.length > 0;
}
