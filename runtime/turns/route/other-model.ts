import { addressedAgents, hintFor } from '../../../common/chats/members.ts';
import type { Message, ModelHint } from '../../../common/records/message.ts';
import { chatModelHintFor, latestPersonLine } from '../../models/chat-model-choice.ts';
import { pickOfLine, withHome } from '../../models/home/nearby-line.ts';
import { allowStandIn, ownBond } from '../../models/routing/policy/bond.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { wordsOfChat } from '../input/words-of.ts';
import { homeOfNews, letNewsLeaveHome } from './home-of-work.ts';

const linesLookedAt = 200;

/**
 * The person's yes to another model than the one they chose. For lines that a model was picked for it holds for these, and
 * for what goes on from the newest; in a pinned model's place, until that one runs again.
 */
export function letOtherModel(services: Services, agentId: string, conversationId?: string): void {
  const { db, kv, clock, agents, wakes, splits, dispatcher } = services;
  const agent = agents.require(agentId);
  const waiting = conversationId
    ? linesToAnswer(services, agentId, conversationId).filter((line) => pickOfLine(services, agentId, line)?.pin)
    : [];
  const told = wakes
    .waiting([agentId])
    .filter((wake) => [wake.conversationId, undefined].includes(conversationId) && homeOfNews(services, wake));
  const bond = ownBond(services, agent);
  db.tx(() => {
    for (const line of waiting)
      pickFor(services, line, agentId, { ...hintFor(line.meta.modelHint, agentId), free: true });
    for (const wake of told) letNewsLeaveHome(services, wake);
    const hasParts = splits.letOtherModel(agentId, conversationId);
    if (waiting.length + told.length === 0 && !hasParts && bond) allowStandIn(kv, agentId, bond, clock.now());
    // After a failure the work may rest for a while, which ends with this.
    if (!conversationId) return;
    const wokenBy = wordsOfChat(services, agentId, conversationId);
    wakes.wake({ agentId, reason: 'message', conversationId, coalesceKey: chatCoalesceKey(conversationId), wokenBy });
  });
  dispatcher.retryHeld();
}

/** What people, or agents at home, wrote that the agent has not answered yet, and the newest line, from which it would go on. */
function linesToAnswer(services: Services, agentId: string, chatId: string): Message[] {
  const lines = services.chats.messages(chatId, { limit: linesLookedAt });
  const answered = lines.findLast(({ authorId, state }) => authorId === agentId && state === 'final')?.seq ?? 0;
  // A reminder may have come in between.
  const dealtWith = Math.min(answered, readSeqOf(services, agentId, chatId));
  const newest = latestPersonLine(services, chatId)?.seq;
  const isTheirs = ({ authorId, authorKind, meta }: Message) =>
    authorKind === 'human' || (authorId !== agentId && meta.toldAtHome !== undefined);
  return lines.filter((line) => isTheirs(line) && (line.seq > dealtWith || line.seq === newest));
}

/** The person has these lines answered by another model than the one that they were written for. */
export function repickLines(services: Services, agentId: string, chatId: string, model: string): void {
  const { db, chats } = services;
  const [{ settings }, members] = [chats.require(chatId), chats.members(chatId)];
  const hint = withHome(services, chatModelHintFor(settings, agentId, { model }));
  const lines = linesToAnswer(services, agentId, chatId);
  db.tx(() => {
    for (const line of lines)
      if (line.authorKind === 'human' && addressedAgents(line, members).includes(agentId))
        pickFor(services, line, agentId, hint);
  });
}

/** It holds for the agent, and for those that share its choice. */
function pickFor(services: Services, line: Message, agentId: string, hint: ModelHint = {}): void {
  const { modelHint: { others, ...first } = {}, ...meta } = line.meta;
  const { others: _, ...own } = hint;
  const modelHint = others?.[agentId]
    ? { ...first, others: { ...others, [agentId]: own } }
    : { ...own, ...(others && { others }) };
  const picked = { ...line, meta: { ...meta, ...(Object.keys(modelHint).length > 0 && { modelHint }) } };
  services.chats.messageStore.update(picked);
  publishMessage(services, picked, 'message.updated');
}
