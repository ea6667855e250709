import { attempt } from '../../../common/attempt.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { textWithoutBlocks, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { findDirectChat } from '../../../common/chats/find-direct-chat.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ownTopManager } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { hasPastAnswer, readFirstAnswer, saveFirstAnswer } from '../../storage/first-answer-store.ts';
import { firstAnswerCards } from './onboarding-greeting.ts';

/** Has the Manager offer what to do next after the company's first real answer. Gives the function that stops it. */
export function watchFirstAnswer(services: Services, onDone: () => void): () => void {
  const { kv, db, bus, log, clock, settings, chats, tasks } = services;
  const firstRunDone = () => attempt(() => settings.get().onboarding.completed) === true;
  if (readFirstAnswer(kv)) return () => {};
  if (firstRunDone() && guarded(log, 'first answer: past replies not read', () => hasPastAnswer(db))) {
    saveFirstAnswer(kv, { at: clock.now() });
    onDone();
    return () => {};
  }

  const onLine = (line: Message) => {
    if (cameFromElsewhere(line) || !isAnswer(line) || asksBack(line) || !firstRunDone() || readFirstAnswer(kv)) return;
    if (!chats.isMember(line.conversationId, humanId) || tasks.repo.todos(20).some(({ widget }) => widget)) return;
    const at = clock.now();
    saveFirstAnswer(kv, { at });
    stop();
    // The cards must not overtake the answer with listeners that have not heard of it yet.
    queueMicrotask(() => {
      const post = () => postCards(services) && saveFirstAnswer(kv, { at, cards: true });
      guarded(log, 'first answer: cards not posted', post);
      onDone();
    });
  };
  // A streamed answer is created as a draft and becomes final by an update.
  const stops = [bus.on('message.created', onLine), bus.on('message.updated', onLine)];
  const stop = () => {
    for (const stopOne of stops) stopOne();
  };
  return stop;
}

function isAnswer({ authorKind, runId, state, kind, silent, body }: Message): boolean {
  return authorKind === 'agent' && !!runId && state === 'final' && kind === 'text' && !silent && body.trim() !== '';
}

/** The cards would push the question out of sight, and say that nothing is left to do. */
function asksBack({ body }: Message): boolean {
  return uiBlocksOf(body).some(({ block }) => isAskBlock(block)) || /[?？؟](\s|$)/.test(textWithoutBlocks(body));
}

function postCards(services: Services): boolean {
  const { chats } = services;
  const manager = ownTopManager(services);
  const chat = manager && findDirectChat(chats.list(), manager.id);
  const body = firstAnswerCards(services);
  if (!chat || !body) return false;
  const meta = { offer: true } as const;
  chats.send({ conversationId: chat.id, authorId: manager.id, body, clientId: 'onboarding:cards', meta });
  return true;
}
