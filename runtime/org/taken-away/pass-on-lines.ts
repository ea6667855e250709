import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isPersonWaiting } from '../../turns/answer/answer-rule.ts';
import { idsOf } from '../../turns/dispatch/claim-work.ts';
import { unansweredLines } from '../delivery/redelivery.ts';
import { isForWhoeverMinds } from '../delivery/routing/place-unaddressed.ts';

/** An agent that will not answer was woken for lines that name nobody: they go to whoever else can. */
export function passOnLines(services: Services, { agentId, chatId }: { agentId: string; chatId?: string }): void {
  const { wakes, delivery, db, log } = services;
  const open = wakes
    .waiting([agentId])
    .filter((wake) => wake.conversationId === (chatId ?? wake.conversationId) && isForWhoeverMinds(wake.note))
    // Something was said to the agent itself, too.
    .filter((wake) => !isPersonWaiting(services, agentId, [wake]));
  if (open.length === 0) return;
  wakes.done(idsOf(open));
  const chatIds = open.map(({ conversationId }) => conversationId);
  const placeAnew = () => {
    const lines = unansweredLines(services).filter(({ conversationId }) => chatIds.includes(conversationId));
    for (const line of lines) delivery.deliver(line, false);
  };
  // A start looks for them, too.
  db.afterCommit(() => guarded(log, 'lines to nobody in particular were not passed on', placeAnew, { agentId }));
}
