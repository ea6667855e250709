import { answerText, summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { readDecline } from '../../../common/blocks/answers/decline.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { todoRepeats } from '../../../common/tasks/repeat-presets.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../services.ts';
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
  if (!message || !widget || todoRepeats(widget)) return undefined;
  const state = asObject(services.kv.get(blockStateNamespace, `${message.id}:${blockIndex}`));
  // Given on another PC, it came here as a line alone.
  return state.answered === true
    ? { summary: asText(state.summary) }
    : services.chats.messageStore.firstAnswer(message, blockKey)?.meta.answer;
}
