import { latestPersonLine, messageModelHint } from '../../models/chat-model-choice.ts';
import { allowStandIn, ownBond } from '../../models/routing/policy/bond.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { wordsOfChat } from '../input/words-of.ts';
import { homeOfWork, letWorkLeaveHome } from './home-of-work.ts';

const linesLookedAt = 200;

/**
 * The person's yes to another model than the one they chose. For lines that a model was picked for it holds for these, and
 * for what goes on from the newest; in a pinned model's place, until that one runs again.
 */
export function letOtherModel(services: Services, agentId: string, conversationId?: string): void {
  const { db, kv, clock, chats, agents, wakes, dispatcher } = services;
  const agent = agents.require(agentId);
  const lines = conversationId ? chats.messages(conversationId, { limit: linesLookedAt }) : [];
  const answered = lines.findLast(({ authorId, state }) => authorId === agentId && state === 'final')?.seq ?? 0;
  // A reminder may have come in between.
  const dealtWith = conversationId ? Math.min(answered, readSeqOf(services, agentId, conversationId)) : 0;
  const newest = conversationId && latestPersonLine(services, conversationId)?.seq;
  const waiting = lines.filter(
    (line) => (line.seq > dealtWith || line.seq === newest) && messageModelHint(services, line, agentId)?.pin,
  );
  const told = wakes
    .waiting([agentId])
    .filter((wake) => [wake.conversationId, undefined].includes(conversationId) && homeOfWork(services, wake));
  const bond = ownBond(services, agent);
  db.tx(() => {
    for (const line of waiting) {
      const freed = { ...line, meta: { ...line.meta, modelHint: { ...line.meta.modelHint, free: true as const } } };
      chats.messageStore.update(freed);
      publishMessage(services, freed, 'message.updated');
    }
    for (const wake of told) letWorkLeaveHome(services, wake);
    if (waiting.length + told.length === 0 && bond) allowStandIn(kv, agentId, bond, clock.now());
    // After a failure the work may rest for a while, which ends with this.
    if (!conversationId) return;
    const wokenBy = wordsOfChat(services, agentId, conversationId);
    wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey: chatCoalesceKey(conversationId), wokenBy });
  });
  dispatcher.retryHeld();
}
