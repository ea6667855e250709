import { answerText, summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { readDecline } from '../../../common/blocks/answers/decline.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { comesAgain } from '../../../common/tasks/todo-repeat.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../services.ts';
import { offers } from './offered-answers.ts';
import { type AnsweredAsk, answerPosted } from './post-answer.ts';

/**
 * An ask takes one answer. True when this is the one that it has, sent again. Another one is refused: its sender would
 * else believe in it.
 */
export function hasThisAnswer(
  services: Services,
  ask: AnsweredAsk,
  widget: JsonObject | undefined,
  answer: unknown,
): boolean {
  const standing = standingAnswer(services, ask, widget);
  if (!standing) return false;
  const isSame =
    answerPosted(services, ask) ||
    JSON.stringify(standing.answer) === JSON.stringify(answer) ||
    (readDecline(standing.answer) && readDecline(answer)) ||
    standing.summary === summaryLine(answerText(widget, answer));
  if (isSame) return true;
  throw new OstrelError('conflict', `This was answered already: ${standing.summary || 'Done'}`);
}

function standingAnswer(
  services: Services,
  { task, message, blockIndex, blockKey }: AnsweredAsk,
  widget: JsonObject | undefined,
): { summary: string; answer?: unknown } | undefined {
  if (task) {
    const { summary = '', answer } = task.result ?? {};
    return isClosedStatus(task.status) && answer !== undefined ? { summary, answer } : undefined;
  }
  if (!message || !widget) return undefined;
  const state = asObject(services.kv.get(blockStateNamespace, `${message.id}:${blockIndex}`));
  if (state.answered === true && !comesAgain(widget)) return { summary: asText(state.summary) };
  return answerInLine(services, message, widget, blockKey);
}

/** The answer to an ask that is no to-do. Of one given on another PC, only the line is here. */
export function answerInLine(
  { chats }: Services,
  line: Message,
  widget: JsonObject,
  blockKey: string,
): { summary: string } | undefined {
  if (comesAgain(widget)) return undefined;
  const answer = chats.messageStore.answerTo(line, blockKey)?.meta.answer;
  if (answer) return { summary: answer.summary };
  const said = chats.messageStore.saidTo(line, blockKey)?.body.trim();
  // It may have been edited since.
  return said && offers(widget, said) ? { summary: summaryLine(said) } : undefined;
}
