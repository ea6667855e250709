import { systemId } from '../../../common/ids.ts';
import type { MessageMeta } from '../../../common/records/message.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { ingestBlockTodos } from '../../org/chat-blocks/block-todos.ts';
import type { ParsedText } from '../../org/chat-blocks/parse-chat-blocks.ts';
import { stripIdleTags } from '../../org/chat-blocks/strip-idle-tags.ts';
import type { Services } from '../../services.ts';
import { journalAnswer } from '../../splits/texts/answer.ts';
import { isAskedAgain, isResumed } from '../input/earlier-attempts.ts';
import type { Turn } from '../run/turn.ts';
import { awaitingChat, hasColleagues, plainAnswerChat } from './answer-rule.ts';

/** Posts a finished turn's closing words where they are due, and journals them either way. */
export function postTurnAnswer(
  services: Services,
  turn: Turn,
  { text, files }: EngineResult,
  { blocks, rest }: ParsedText,
): void {
  // The words around blocks stay in the run log, unless no block went out: the owner who waits would hear nothing.
  const asked = !turn.blocks.wentOut(blocks) && (rest || files?.length) ? plainAnswerChat(services, turn) : undefined;
  const chatId = asked && (blocks.length === 0 || !hasColleagues(services, asked)) ? asked : undefined;
  const { modelName: model, effort } = turn.route;
  const line = chatId
    ? turn.draft.finish(chatId, { body: rest, state: 'final', meta: { model, effort }, files })
    : undefined;
  if (line) ingestBlockTodos(services, line);
  else turn.draft.withdraw();
  removeEarlierFailures(services, turn);

  if (!rest && blocks.length === 0) return;
  const messageIds = line ? [line.id] : turn.blocks.lineIdsOf(blocks);
  const words = blocks.length > 0 && !line ? stripIdleTags(text).text : rest;
  journalAnswer(services, turn.runId, words, messageIds.length > 0 ? 'posted' : 'internal', messageIds);
}

/** Leaves the person who waits a line that says why no whole answer came, and from which they can ask again. */
export function postNoAnswer(
  services: Services,
  turn: Turn,
  state: 'failed' | 'stopped',
  meta: MessageMeta = {},
  { keepsWords = state === 'stopped' } = {},
): void {
  const chatId = awaitingChat(services, turn);
  const body = keepsWords ? turn.draft.shown : '';
  if (chatId) turn.draft.finish(chatId, { body, state, meta });
  else turn.draft.withdraw();
  if (chatId) removeEarlierFailures(services, turn);
}

/** Only a turn that takes the failed work up again speaks for it: else the failure stays, to be retried from. */
function removeEarlierFailures(services: Services, { work, earlier }: Turn): void {
  const { conversationId } = work;
  if (!conversationId || earlier.length === 0 || !(isResumed(work) || isAskedAgain(work))) return;
  for (const { id, state, body, runId } of services.chats.messages(conversationId)) {
    if (state === 'failed' && !body && earlier.some((run) => run.id === runId))
      services.chats.removeMessage(id, systemId);
  }
}
