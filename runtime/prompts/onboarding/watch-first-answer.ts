import { attempt } from '../../../common/attempt.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { textWithoutBlocks, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { findDirectChat } from '../../../common/chats/find-direct-chat.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Run } from '../../../common/records/run.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ownTopManager } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { hasPastAnswer, readFirstAnswer, saveFirstAnswer } from '../../storage/first-answer-store.ts';
import { firstAnswerCards } from './onboarding-greeting.ts';

/** Has the Manager offer what to do next after the company's first real answer. Gives the function that stops it. */
export function watchFirstAnswer(services: Services, onDone: () => void): () => void {
  const { kv, db, bus, log, clock, settings } = services;
  const firstRunDone = () => attempt(() => settings.get().onboarding.completed) === true;
  if (readFirstAnswer(kv)) return () => {};
  if (firstRunDone() && guarded(log, 'first answer: past replies not read', () => hasPastAnswer(db))) {
    saveFirstAnswer(kv, { at: clock.now() });
    onDone();
    return () => {};
  }

  // A turn may write several lines, and ask in the last one: what became of it is known at its end.
  const stop = bus.on('run.upserted', (run) => {
    if (run.status !== 'done' || cameFromElsewhere(run) || !firstRunDone() || readFirstAnswer(kv)) return;
    if (!guarded(log, 'first answer not looked at', () => wentWell(services, run) && !isAsked(services, run))) return;
    const at = clock.now();
    saveFirstAnswer(kv, { at });
    stop();
    const post = () => postCards(services) && saveFirstAnswer(kv, { at, cards: true });
    guarded(log, 'first answer: cards not posted', post);
    onDone();
  });
  return stop;
}

/** It has answered the person, and its last step did what it was to do. */
function wentWell({ chats, runs }: Services, { id, conversationId = '' }: Run): boolean {
  if (!chats.isMember(conversationId, humanId)) return false;
  const hasAnswered = chats.messages(conversationId).some((line) => line.runId === id && isAnswer(line));
  return hasAnswered && runs.items(id, { kinds: ['tool_result'], brief: true }).at(-1)?.data.ok !== false;
}

function isAnswer({ authorKind, runId, state, kind, silent, body }: Message): boolean {
  return authorKind === 'agent' && !!runId && state === 'final' && kind === 'text' && !silent && body.trim() !== '';
}

/** The cards would push a question that waits for the person out of sight. */
function isAsked(services: Services, { conversationId = '' }: Run): boolean {
  const { chats, tasks } = services;
  const asksSinceTheirWords = (chatId: string) => {
    const lines = chats.messages(chatId);
    return lines.slice(lines.findLastIndex(({ authorId }) => authorId === humanId) + 1).some(asksBack);
  };
  const places = [conversationId, managerChat(services)?.id ?? conversationId];
  return tasks.repo.todos(20).some(({ widget }) => widget) || places.some(asksSinceTheirWords);
}

function asksBack(line: Message): boolean {
  const { body } = line;
  if (!isAnswer(line)) return false;
  return uiBlocksOf(body).some(({ block }) => isAskBlock(block)) || /[?？؟](\s|$)/.test(textWithoutBlocks(body));
}

function managerChat(services: Services) {
  const manager = ownTopManager(services);
  const chat = manager && findDirectChat(services.chats.list(), manager.id);
  return chat && { id: chat.id, managerId: manager.id };
}

function postCards(services: Services): boolean {
  const chat = managerChat(services);
  const body = firstAnswerCards(services);
  if (!chat || !body) return false;
  const meta = { offer: true } as const;
  services.chats.send({ conversationId: chat.id, authorId: chat.managerId, body, clientId: 'onboarding:cards', meta });
  return true;
}
