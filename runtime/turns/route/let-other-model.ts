import { pickOfLine } from '../../models/home/nearby-line.ts';
import { allowStandIn, ownBond } from '../../models/routing/policy/bond.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { wordsOfChat } from '../input/words-of.ts';
import { homeOfWork, letWorkLeaveHome } from './home-of-work.ts';
import { linesToAnswer, pickFor } from './repick-lines.ts';

/**
 * The person's yes to another model than the one they chose. For lines that a model was picked for it holds for these, and
 * for what goes on from the newest; in a pinned model's place, until that one runs again.
 */
export function letOtherModel(services: Services, agentId: string, conversationId?: string): void {
  const { db, kv, clock, agents, wakes, dispatcher } = services;
  const agent = agents.require(agentId);
  const waiting = conversationId
    ? linesToAnswer(services, agentId, conversationId).filter((line) => pickOfLine(services, agentId, line)?.pin)
    : [];
  const told = wakes
    .waiting([agentId])
    .filter((wake) => [wake.conversationId, undefined].includes(conversationId) && homeOfWork(services, wake));
  const bond = ownBond(services, agent);
  db.tx(() => {
    for (const line of waiting) pickFor(services, line, { ...line.meta.modelHint, free: true });
    for (const wake of told) letWorkLeaveHome(services, wake);
    if (waiting.length + told.length === 0 && bond) allowStandIn(kv, agentId, bond, clock.now());
    // After a failure the work may rest for a while, which ends with this.
    if (!conversationId) return;
    const wokenBy = wordsOfChat(services, agentId, conversationId);
    wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey: chatCoalesceKey(conversationId), wokenBy });
  });
  dispatcher.retryHeld();
}
