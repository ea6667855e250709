import { systemId } from '../../../common/ids.ts';
import type { MessageMeta } from '../../../common/records/message.ts';
import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { seenFromElsewhere } from '../../../common/text/seen-from-elsewhere.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { ingestBlockTodos } from '../../org/chat-blocks/block-todos.ts';
import { chatBlockTarget } from '../../org/chat-blocks/chat-block-target.ts';
import type { ParsedText } from '../../org/chat-blocks/parse-chat-blocks.ts';
import { stripIdleTags } from '../../org/chat-blocks/strip-idle-tags.ts';
import { heldWords } from '../../org/chat-blocks/texts.ts';
import { agentMayWrite } from '../../org/chats/lines/refuse-writer.ts';
import { taskRoomIdFor } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { journalAnswer } from '../../splits/texts/part-answer.ts';
import { isAskedAgain, isResumed } from '../input/earlier-attempts.ts';
import type { Turn } from '../run/turn.ts';
import type { AnswerDraft } from './answer-draft.ts';
import { awaitingChat, hasColleagues, hasSpoken, leftUnanswered, unansweredChat } from './answer-rule.ts';
import { isHeardBeside, mayBelongTo, placeOfWords, type WordsPlace } from './words-place.ts';

/**
 * Posts a finished turn's words where they are due, and journals them either way. When nobody hears them, it gives what
 * the agent must know: its context shows them as said.
 */
export function postTurnAnswer(
  services: Services,
  turn: Turn,
  { text, files }: EngineResult,
  closing: ParsedText,
): string[] {
  const { blocks } = closing;
  const words = wordsOf(services, turn, closing);
  const hearers: Hearers = words || files?.length ? hearersOf(services, turn, words) : {};
  const { chatId, otherChat, refusal, ...how } = hearers;
  const isRepeated = chatId !== undefined && !files?.length && hasSpoken(services, turn, chatId, words);
  const line =
    chatId && !otherChat && !isRepeated ? turn.draft.answer(chatId, { ...how, body: words, files }) : undefined;
  if (line) ingestBlockTodos(services, line);
  else turn.draft.withdraw();
  removeEarlierFailures(services, turn);

  if (!words && blocks.length === 0) return [];
  const messageIds = [...turn.blocks.lineIdsOf(blocks), ...(line ? [line.id] : [])];
  const isWhole = blocks.length > 0 && (!line || turn.blocks.wentOut(blocks));
  const journalled = isWhole ? stripIdleTags(text).text : words;
  journalAnswer(services, turn.runId, journalled, messageIds.length > 0 ? 'posted' : 'internal', messageIds);
  if (isBesideOwnBlock(services, turn, closing)) return [besideBlockText];
  if (!words) return closing.rest && leftUnanswered(services, turn) ? [unheardText] : [];
  if (line || isRepeated || turn.work.split) return [];
  if (refusal) return [`${unheardText} ${refusal}`];
  return [chatId && otherChat ? heldText(chatId, otherChat, services.secrets.redact(words)) : unheardText];
}

/** All that the turn said outside of blocks, and around those that did not go out or leave a person without an answer. */
function wordsOf(services: Services, turn: Turn, { blocks, rest }: ParsedText): string {
  const { conversationId, split } = turn.work;
  const said = turn.draft.words('');
  const isAside = turn.blocks.wentOut(blocks)
    ? turn.draft.hasAnswer || !isHeardBeside(services, turn, blocks)
    : blocks.length > 0 && conversationId !== undefined && hasColleagues(services, conversationId);
  const words = isAside ? said : turn.draft.words(rest);
  const waiting = awaitingChat(services, turn);
  const isOwed = waiting && (!hasSpoken(services, turn, waiting) || leftUnanswered(services, turn));
  const isDue = blocks.length === 0 && (split || isOwed);
  return words || (isDue ? turn.draft.remark : '');
}

/** Words that their chat would have heard, had the agent not also sent it a block. */
function isBesideOwnBlock(services: Services, turn: Turn, { blocks, rest }: ParsedText): boolean {
  const lineIds = rest ? turn.blocks.lineIdsOf(blocks) : [];
  const chatIds = lineIds.map((id) => services.chats.message(id)?.conversationId);
  return chatIds.length > 0 && chatIds.includes(hearersOf(services, turn).chatId);
}

interface Hearers extends Omit<WordsPlace, 'to'> {
  chatId?: string;
  taskId?: string;
  /** What keeps the words from this chat. */
  otherChat?: string;
  /** Why they go nowhere. */
  refusal?: string;
}

function hearersOf(services: Services, turn: Turn, text?: string): Hearers {
  const { to, ...how } = placeOfWords(services, turn);
  const target = to && chatBlockTarget(services, { agentId: turn.work.agent.id, runId: turn.runId, text }, to);
  if (!target || 'refusal' in target) return target || {};
  return { ...how, ...target, otherChat: mayBelongTo(services, turn, target.chatId) };
}

const unheardText =
  'What I wrote at the end of my last turn reached nobody. What somebody should still know of it goes into a <chat> block.';

const besideBlockText =
  'What I wrote outside of my <chat> block at the end of my last turn reached nobody: that chat got the block alone. What somebody should still know of it goes into a <chat> block.';

function heldText(chatId: string, otherChat: string, words: string): string {
  return `What I wrote at the end of my last turn was not posted: it may have answered ${otherChat}, and in ${chatId} others read. It said: "${heldWords(words)}". I write it again in a <chat> block, where it belongs.`;
}

/**
 * Leaves the person who waits a line that says why no whole answer came, and from which they can ask again. Of work that is given
 * up, the thread of its task has one, whoever waits.
 */
export function postNoAnswer(
  services: Services,
  turn: Turn,
  ending: 'failed' | 'givenUp',
  meta: MessageMeta,
  { keepsWords = false } = {},
): void {
  const chatId =
    awaitingChat(services, turn) ??
    unansweredChat(services, turn) ??
    (ending === 'givenUp' ? taskThread(services, turn) : undefined);
  if (!chatId) {
    turn.draft.withdraw();
    return;
  }
  // The line is read on all devices, and by colleagues.
  const error = meta.error && seenFromElsewhere(meta.error, undefined);
  const body = keepsWords ? turn.draft.shown : '';
  turn.draft.finish(chatId, { body, state: 'failed', meta: { ...meta, ...(error && { error }) } });
  removeEarlierFailures(services, turn);
}

function taskThread(services: Services, { work: { taskId, agent } }: Turn): string | undefined {
  const task = taskId ? services.tasks.repo.get(taskId) : undefined;
  const roomId = task && isOpenTask(task) ? taskRoomIdFor(services, task) : undefined;
  return roomId && agentMayWrite(services, roomId, agent.id) ? roomId : undefined;
}

/** Where a person waits for the turn, they read that it was stopped. */
export function postStopOfTurn(services: Services, turn: Turn): void {
  const chatId = awaitingChat(services, turn) ?? resumedChat(services, turn);
  if (chatId) postStopped(services, { chatId, agentId: turn.work.agent.id, runId: turn.runId }, turn.draft);
  else turn.draft.withdraw();
  if (chatId) removeEarlierFailures(services, turn);
}

/** Every line that says of an agent's work that it was stopped. `draft`: what its turn had written stays there. */
export function postStopped(
  { chats }: Pick<Services, 'chats'>,
  { chatId, agentId, runId }: { chatId: string; agentId: string; runId?: string },
  draft?: AnswerDraft,
): void {
  const state = 'stopped';
  if (draft) draft.finish(chatId, { body: draft.shown, state, meta: {} });
  else chats.postAgentMessage(chatId, agentId, runId, { body: '', state });
}

/** After a move, the line that the cut-off turn was about counts as read: its stop would show nowhere. */
function resumedChat(services: Services, { work }: Turn): string | undefined {
  const { conversationId, agent, split } = work;
  const isMembers = conversationId !== undefined && !split && agentMayWrite(services, conversationId, agent.id);
  return isMembers && isResumed(work) ? conversationId : undefined;
}

/** Only a turn that takes the failed work up again speaks for it: else the failure stays, to be retried from. */
function removeEarlierFailures(services: Services, { work, unfinishedBefore }: Turn): void {
  const { conversationId } = work;
  if (!conversationId || unfinishedBefore.length === 0 || !(isResumed(work) || isAskedAgain(work))) return;
  for (const { id, state, body, runId } of services.chats.messages(conversationId)) {
    if (state === 'failed' && !body && unfinishedBefore.some((run) => run.id === runId))
      services.chats.removeMessage(id, systemId);
  }
}
