import { answerText, summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { declineOf } from '../../../common/blocks/answers/decline.ts';
import { uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { askTitle } from '../../../common/tasks/asks/ask-title.ts';
import { releaseBlockFiles } from '../../org/chats/files/block-files.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { approvalChoice, approvalRequestOf } from '../../security/approvals/approval-todo.ts';
import type { Services } from '../../server/services.ts';
import { guarded } from '../../storage/log/log.ts';
import { answerApproval } from './answer-approval.ts';
import { answerEvidence, answerFiles } from './answer-files.ts';
import { type BlockRef, blockTodo } from './block-todo.ts';
import { declineTodo } from './decline-todo.ts';
import { type AnsweredAsk, answerPosted, askerOf, postAnswer } from './post-answer.ts';
import { countRepeat, isRepeating } from './repeating-todo.ts';

/** Names a to-do, or a block of a line. */
export interface AnswerInput extends Partial<BlockRef> {
  taskId?: string;
  answer: unknown;
  by: string;
  clientId?: string;
  decline?: boolean;
}

/** Takes the answer to an ask. Gives its to-do afterwards; nothing when the ask stood only in a line. */
export function answerAsk(s: Services, input: AnswerInput): TaskView | undefined {
  const task = todoOf(s, input);
  if (task?.status === 'done' && task.result?.answer !== undefined) return s.tasks.get(task.id);
  const decline = declineOf(input, task);
  const requestId = task && approvalRequestOf(s.db, task.id);
  if (task && requestId) return answerApproval(s, task, requestId, approvalChoice(input.answer, decline !== undefined));

  const { ask, widget } = locate(s, input, task);
  if (decline) {
    const dropped = declineTodo(s, ask, decline);
    releaseBlockFiles(s, widget);
    return dropped;
  }
  // Together, or a crash would leave a finished to-do whose asker never hears of it.
  s.db.tx(() => takeAnswer(s, ask, widget, input.answer ?? null));
  return task && s.tasks.get(task.id);
}

function todoOf(s: Services, { taskId, messageId, blockIndex }: AnswerInput): Task | undefined {
  if (taskId) return s.tasks.get(taskId) ?? throwNotFound('To-do', { taskId });
  if (!messageId) throw new OstrelError('bad_request', 'An answer needs a taskId or a messageId.');
  return blockIndex === undefined ? undefined : blockTodo(s, messageId, blockIndex);
}

function locate(s: Services, input: AnswerInput, task: Task | undefined): { ask: AnsweredAsk; widget?: JsonObject } {
  const { by, clientId, blockIndex } = input;
  const messageId = input.messageId ?? task?.messageId;
  const message = messageId ? s.chats.message(messageId) : undefined;
  const source = task ?? message ?? throwNotFound('Message', { messageId });
  const inLine = message && blockIndex !== undefined;
  const widget: JsonObject | undefined = task?.widget ?? (inLine ? uiBlockAt(message.body, blockIndex) : undefined);
  const place = inLine ? `${message.id}:${blockIndex}` : source.id;
  const blockKey = typeof widget?.id === 'string' && widget.id ? widget.id : place;
  const conversationId = message?.conversationId ?? task?.conversationId ?? askRoom(s, task, by);
  return { ask: { by, clientId, task, message, conversationId, blockKey }, widget };
}

/** An agent's ask that stands in no chat is answered in its task's room. */
function askRoom(s: Services, task: Task | undefined, by: string): string | undefined {
  if (!task?.widget || !askerOf({ task })) return undefined;
  return guarded(s.log, "the ask's room was not made", () => ensureTaskRoom(s, task.id, by).id, { taskId: task.id });
}

function takeAnswer(s: Services, ask: AnsweredAsk, widget: JsonObject | undefined, answer: unknown): void {
  const { task, blockKey } = ask;
  const repeats = task !== undefined && isRepeating(task);
  // A repeating to-do stays open, so only the client id tells an answer sent again from the next one.
  if (repeats && answerPosted(s, ask)) return;
  const files = answerFiles(s, answer, widget);
  const attachments = files.map(({ attachment }) => attachment);
  const text = answerText(widget, answer, (id) => attachments.find(({ fileId }) => fileId === id)?.name);
  const summary = summaryLine(text);

  const count = repeats ? countRepeat(s, task) : undefined;
  if (task && !repeats) {
    s.tasks.finish(
      task.id,
      { status: 'done', summary, evidence: answerEvidence(summary, files, answer), answer },
      ask.by,
    );
  }
  const question = widget ? askTitle(widget) : task?.title;
  const receiptKey = count ? `${blockKey}@${count}` : blockKey;
  postAnswer(s, { ...ask, text, summary, question, receiptKey, files, wake: !count || count === 1 });
  const kept = attachments.flatMap(({ fileId }) => fileId ?? []);
  s.db.afterCommit(() => releaseBlockFiles(s, widget, kept));
}
