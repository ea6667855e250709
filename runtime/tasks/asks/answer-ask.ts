import { answerText, appAnswerText, summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { askWording } from '../../../common/blocks/answers/ask-wording.ts';
import {
  type Decline,
  declineOf,
  declineText,
  readDecline,
  wordsOfAnswer,
} from '../../../common/blocks/answers/decline.ts';
import { appBlockHtml, uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { maxBodyLength } from '../../../common/chats/line-limits.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { isPersonId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { askTitle } from '../../../common/tasks/asks/ask-title.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { tooLongText } from '../../../common/text/too-long.ts';
import { guarded } from '../../../machine/log/log.ts';
import { attachedForOthers } from '../../media/vision/photos-for-others.ts';
import { releaseBlockFiles } from '../../org/chats/files/block-files.ts';
import { attachmentFileIds } from '../../org/chats/files/line-files.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { answerRequestTodo } from '../../security/requests/answer-request-todo.ts';
import { choiceOfAnswer, requestOfTodo } from '../../security/requests/request-todo.ts';
import type { Services } from '../../services.ts';
import { refuseInOthersChat } from '../../visibility/partner.ts';
import { returnTask } from '../work/giving/give-task.ts';
import { type AnswerPhotos, answerEvidence, answerFiles, namingPhotos } from './answer-files.ts';
import { type BlockRef, blockKeyOf, blockTodo } from './block-todo.ts';
import { type AnsweredAsk, answerLineId, answerPosted, askerOf, postAnswer } from './post-answer.ts';
import { countRepeat, isRepeating } from './repeating-todo.ts';
import { hasThisAnswer } from './standing-answer.ts';

/** Names a to-do, or a block of a line. */
export interface AnswerInput extends Partial<BlockRef> {
  taskId?: string;
  answer: unknown;
  by: string;
  clientId?: string;
  /** The count that the person saw on a repeating to-do. */
  doneCount?: number;
  decline?: boolean;
  /** Of the question that was answered, by `askWording`. */
  wording?: string;
  /** The person pasted some of it. */
  pasted?: boolean;
  /** From `photosOfAnswer`, for an answer that may hand in files. */
  photos?: AnswerPhotos;
  /** Gets what counts only once another PC has taken it. Whoever gives none never hears that it failed. */
  onWay?: Promise<void>[];
}

/** For a caller who is told how it went. Gives what was answered as it is then. */
export async function untilHeard<Answered extends TaskView | TaskView[]>(
  { tasks }: Pick<Services, 'tasks'>,
  answer: (onWay: Promise<void>[]) => Answered,
): Promise<Answered> {
  const onWay: Promise<void>[] = [];
  const answered = answer(onWay);
  if (onWay.length === 0) return answered;
  await Promise.all(onWay);
  const now = (task: TaskView) => tasks.get(task.id) ?? task;
  return (Array.isArray(answered) ? answered.map(now) : now(answered)) as Answered;
}

/** Makes what others get of the photos in an answer. It takes time, and an answer is taken at once. */
export async function photosOfAnswer(
  services: Services,
  input: Pick<AnswerInput, 'taskId' | 'messageId' | 'blockIndex' | 'answer'>,
): Promise<AnswerPhotos> {
  const task = todoOf(services, input);
  const { message, widget } = askOf(services, input, task);
  const given = answerFiles(services, input.answer, widget).map(({ attachment }) => attachment);
  const attached = await attachedForOthers(services, message?.conversationId ?? task?.conversationId, given);
  return new Map(attached.flatMap((one) => (one.original ? [[one.original, one]] : [])));
}

/** Takes the answer to an ask. Gives its to-do afterwards; nothing when the ask stood only in a line. */
export function answerAsk(services: Services, input: AnswerInput): TaskView | undefined {
  const task = todoOf(services, input);
  const { ask, widget } = locate(services, input, task);
  const decline = declineOf(input, task);
  const stored = namingPhotos(input.answer ?? null, input.photos);
  if (hasThisAnswer(services, ask, widget, decline ?? stored)) return task && services.tasks.get(task.id);
  if (widget && input.wording !== undefined && input.wording !== askWording(widget))
    throw new OstrelError(
      'conflict',
      'The question was changed meanwhile, so the answer was not taken. Read it again.',
    );
  const requestId = task && requestOfTodo(services.db, task.id);
  if (task && requestId) {
    const { answer } = input;
    const given = { choice: choiceOfAnswer(answer, decline !== undefined), said: wordsOfAnswer(answer) };
    return answerRequestTodo(services, task, requestId, given, input);
  }

  refuseOthersAsk(services, ask);

  if (task && isRepeating(task) && (task.ledger.doneCount ?? 0) > (input.doneCount ?? Infinity))
    return services.tasks.get(task.id);

  if (decline) {
    const dropped = declineTodo(services, ask, decline);
    releaseBlockFiles(services, widget);
    return dropped;
  }
  // Together, or a crash would leave a finished to-do whose asker never hears of it.
  services.db.tx(() => takeAnswer(services, ask, widget, input));
  return task && services.tasks.get(task.id);
}

/** What an agent asks one of two others in their own chat is not for a partner to answer. */
export function refuseOthersAsk(
  services: Services,
  { task, message, conversationId, by }: Pick<AnsweredAsk, 'task' | 'message' | 'conversationId' | 'by'>,
): void {
  const asked = task ? assigneeOf(task) : message?.meta.asks;
  if (conversationId && asked !== by) refuseInOthersChat(services, conversationId, by);
}

function todoOf(services: Services, { taskId, messageId, blockIndex }: Partial<AnswerInput>): Task | undefined {
  if (taskId) return services.tasks.get(taskId) ?? throwNotFound('To-do', { taskId });
  if (!messageId) throw new OstrelError('bad_request', 'An answer needs a taskId or a messageId.');
  return blockIndex === undefined ? undefined : blockTodo(services, messageId, blockIndex);
}

function locate(
  services: Services,
  input: AnswerInput,
  task: Task | undefined,
): { ask: AnsweredAsk; widget?: JsonObject } {
  const { by, clientId, blockIndex, pasted } = input;
  const { message, widget } = askOf(services, input, task);
  const source = task ?? message ?? throwNotFound('Message', { messageId: input.messageId });
  const inLine = message && blockIndex !== undefined;
  const blockKey = blockKeyOf(widget, inLine ? `${message.id}:${blockIndex}` : source.id);
  const conversationId = message?.conversationId ?? task?.conversationId ?? askRoom(services, task, by);
  // The person ends a mini-app's to-do as a to-do; only the app itself answers its block.
  const byApp = inLine && appBlockHtml(message.body, blockIndex) !== undefined;
  return { ask: { by, byApp, clientId, pasted, task, message, blockIndex, conversationId, blockKey }, widget };
}

function askOf(services: Services, { messageId, blockIndex }: Partial<BlockRef>, task: Task | undefined) {
  const lineId = messageId ?? task?.messageId;
  const message = lineId ? services.chats.message(lineId) : undefined;
  const inLine = message && blockIndex !== undefined;
  const widget: JsonObject | undefined = task?.widget ?? (inLine ? uiBlockAt(message.body, blockIndex) : undefined);
  return { message, widget };
}

/** An agent's ask that stands in no chat is answered in its task's room. */
function askRoom(services: Services, task: Task | undefined, by: string): string | undefined {
  if (!task?.widget || !askerOf({ task })) return undefined;
  return guarded(services.log, "the ask's room was not made", () => ensureTaskRoom(services, task.id, by).id, {
    taskId: task.id,
  });
}

function takeAnswer(
  services: Services,
  ask: AnsweredAsk,
  widget: JsonObject | undefined,
  { answer: given = null, photos }: AnswerInput,
): void {
  const { task, blockKey, message, blockIndex } = ask;
  const repeats = task !== undefined && isRepeating(task);
  // A repeating to-do stays open, so only the client id tells an answer sent again from the next one.
  if (repeats && answerPosted(services, ask)) return;
  const files = answerFiles(services, given, widget, photos);
  const answer = namingPhotos(given, photos);
  const attachments = files.map(({ attachment }) => attachment);
  const nameOf = (id: string) => attachments.find(({ fileId }) => fileId === id)?.name;
  const text = ask.byApp ? appAnswerText(answer, nameOf) : answerText(widget, answer, nameOf);
  const tooLong = tooLongText(text, maxBodyLength);
  if (tooLong) throwBadRequest(`This answer is ${tooLong}. Shorten it, or send the text as a file in the chat.`);
  const summary = summaryLine(text);

  const question = widget ? askTitle(widget) : task?.title;
  const count = repeats ? countRepeat(services, task, ask.by) : undefined;
  const receiptKey = count ? `${blockKey}@${count}` : blockKey;
  const posted = { ...ask, text, summary, question, receiptKey, files, wake: !count || count === 1 };
  if (task && !repeats) {
    const evidence = answerEvidence(summary, files, answer);
    const said = answerLineId(posted);
    services.tasks.finish(task.id, { status: 'done', summary, evidence, answer, said }, ask.by);
  }
  if (!task && widget && message && blockIndex !== undefined) {
    // An ask that is no to-do has nothing else that remembers its answer.
    const receipt = { answered: true, summary };
    services.kv.set(blockStateNamespace, `${message.id}:${blockIndex}`, receipt, services.clock.now());
  }
  postAnswer(services, posted);
  const kept = attachmentFileIds(attachments);
  services.db.afterCommit(() => releaseBlockFiles(services, widget, kept));
}

/**
 * "Can't do this…": the to-do goes back to whoever gave it. One that an agent asked for is dropped, and its quest and that agent
 * are told. Declining again changes nothing.
 */
export function declineTodo(services: Services, ask: AnsweredAsk, decline: Decline): TaskView {
  const task = ask.task && services.tasks.get(ask.task.id);
  if (!task) throw new OstrelError('bad_request', 'Only a to-do can be declined.');
  if (task.status === 'dropped' && readDecline(task.result?.answer)) return task;
  if (task.assigneeKind !== 'human') throw new OstrelError('bad_request', 'Only to-dos can be declined.');
  if (isClosedStatus(task.status)) throw new OstrelError('conflict', 'This to-do is already finished.');

  const isTheirs = assigneeOf(task) === ask.by;
  if (isPersonId(ask.by) && !isTheirs) return task;
  // On a member's PC it is a view: the company gives it back.
  const returned = isTheirs && !task.ofCompany && returnTask(services, task, 'declined', ask.by, decline.reason);
  if (returned) return returned;

  const text = declineText(decline.reason);
  const posted = {
    ...ask,
    conversationId: ask.conversationId ?? task.conversationId,
    text,
    summary: summaryLine(text),
    question: task.title,
    receiptKey: ask.blockKey,
    files: [],
    wake: true,
  };
  // Together, or a crash would leave a dropped to-do whose asker never hears of it.
  const dropped = services.db.tx(() => {
    const view = dropDeclined(services, task, decline, ask.by, answerLineId(posted));
    postAnswer(services, posted);
    return view;
  });
  return services.tasks.get(task.id) ?? dropped;
}

function dropDeclined({ tasks }: Services, task: Task, decline: Decline, by: string, said?: string): TaskView {
  const because = (reason = '') => reason && `: ${reason}`;
  const quest = task.parentId ? tasks.get(task.parentId) : undefined;
  if (quest && quest.assigneeKind !== 'human' && !isClosedStatus(quest.status)) {
    const fact = `The person declined "${cutText(task.title, 80)}"${because(decline.reason)}. I find a way without them.`;
    tasks.update(quest.id, { fact }, by);
  }
  const summary = `Declined${because(cutText(decline.reason ?? '', 200))}`;
  return tasks.finish(
    task.id,
    { status: 'dropped', summary, evidence: [{ kind: 'note', label: summary }], answer: decline, said },
    by,
  );
}
