import { useEffect, useRef } from 'preact/hooks';
import { answerText, summaryLine } from '../../../../../common/blocks/answers/answer-text.ts';
import { askWording } from '../../../../../common/blocks/answers/ask-wording.ts';
import { hasSecretField } from '../../../../../common/blocks/ask-rules.ts';
import type { AskBlock } from '../../../../../common/blocks/block.ts';
import { newId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { asObject, asText } from '../../../../../common/json.ts';
import type { Task } from '../../../../../common/records/task.ts';
import { askTitle } from '../../../../../common/tasks/asks/ask-title.ts';
import { todoAtBlock } from '../../../../../common/tasks/asks/todo-at-block.ts';
import { isClosedStatus } from '../../../../../common/tasks/task-state.ts';
import { comesAgain } from '../../../../../common/tasks/todo-repeat.ts';
import { together } from '../../../controls/listen.ts';
import { withoutHandles } from '../../../data/lines/hidden-keys.ts';
import { findLine } from '../../../data/lines/lines-store.ts';
import { doneCountOf } from '../../../data/tasks/done-count.ts';
import { humanTodos, putTask, taskRecords } from '../../../data/tasks/task-store.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { press } from '../../outbox/press.ts';
import { type AnswerTarget, answerKey, markAnswered, receipts } from './receipts.ts';

/** What is begun in a chat goes on under "Needs you", and the other way round: both keep it under the to-do. */
export function useDraftKey(target: AnswerTarget): string {
  const ofTodo = useRef<string>(undefined);
  const todo = todoOf(target, humanTodos.value);
  // A to-do that somebody else has finished still names what is being recorded for it.
  if (todo) ofTodo.current = answerKey({ kind: 'task', taskId: todo.id });
  return ofTodo.current ?? answerKey(target);
}

/** The runtime is asked about a block whenever it is shown unanswered, and again when it may have been answered or reopened. */
export function useAnsweredSummary(target: AnswerTarget, stored: boolean): string | undefined {
  const key = answerKey(target);
  const summary = receipts.get(key);
  const isOpen = summary === undefined;
  const isKnown = stored && mayAnswer(target);
  useEffect(() => {
    if (!isKnown || target.kind !== 'block') return undefined;
    const check = () => void checkBlock(target).catch(() => {});
    if (isOpen) check();
    // Of two answers that were given on PCs apart, one stands in the end.
    const isNews = ({ messageId, status, widget, result }: Task) =>
      messageId === target.messageId &&
      !comesAgain(widget) &&
      (isClosedStatus(status) === isOpen || (!isOpen && result?.summary !== summary));
    return together(
      rpc.onOpen(check),
      rpc.on('message.created', ({ replyTo }) => isOpen && replyTo === target.messageId && check()),
      // Typed words may answer it, until they are edited or deleted.
      rpc.on('message.updated', ({ kind, meta }) => kind === 'text' && meta.answer && check()),
      rpc.on('message.removed', () => !isOpen && check()),
      rpc.on('task.upserted', (task) => isNews(task) && check()),
    );
  }, [key, isKnown, summary]);
  return summary;
}

export function isAnswered(target: AnswerTarget): boolean {
  if (target.kind === 'block') return receipts.peek(answerKey(target)) !== undefined;
  const task = taskRecords.peek(target.taskId);
  return task === undefined || isClosedStatus(task.status);
}

async function checkBlock(target: AnswerTarget & { kind: 'block' }): Promise<void> {
  const { state } = await rpc.call('blocks.state', { messageId: target.messageId, blockIndex: target.blockIndex });
  const { answered, answer, summary } = asObject(state);
  if (answered === true || answer !== undefined) markAnswered(target, withoutHandles(asText(summary)) || 'Answered');
  else receipts.delete(answerKey(target));
}

/** A member answers the to-dos that were given to them, never a block of a message. */
export function mayAnswer({ kind }: AnswerTarget): boolean {
  return canCall(kind === 'task' ? 'tasks.finish' : 'blocks.answer');
}

/** `block` is the question as its line shows it; a to-do has it in its record. */
export async function sendAnswer(
  target: AnswerTarget,
  answer: JsonObject,
  block?: AskBlock,
  pasted?: boolean,
): Promise<void> {
  const todo = todoOf(target, humanTodos.peek());
  const asked = target.kind === 'task' ? todo?.widget : block;
  const wording = asked && askWording(asked);
  const sent = { answer, clientId: newId('ans'), doneCount: doneCountOf(todo), wording, pasted: pasted || undefined };
  const on = { task: todo, title: todo?.title || (asked ? askTitle(asked) : 'Answer'), asked: block };
  if (target.kind === 'task') {
    const done = await press({ method: 'tasks.finish', params: { id: target.taskId, ...sent } }, on);
    if (done) putTask(done);
    return;
  }
  const { messageId, blockIndex } = target;
  const receipt = { target, words: block ? answerSummary(block, answer) : 'Answered' };
  try {
    await press({ method: 'blocks.answer', params: { messageId, blockIndex, ...sent } }, { ...on, receipt });
  } catch (error) {
    // Another window was first: this one shows the answer that stands.
    if (failedWith(error, 'conflict')) await checkBlock(target);
    throw error;
  }
}

export function todoOf(target: AnswerTarget, todos: readonly Task[]): Task | undefined {
  if (target.kind === 'task') return taskRecords.peek(target.taskId);
  const { messageId, blockIndex } = target;
  const ofLine = todos.filter((todo) => todo.messageId === messageId);
  const line = ofLine[0]?.conversationId && findLine(ofLine[0].conversationId, messageId);
  return line ? todoAtBlock(ofLine, line.body, blockIndex) : undefined;
}

export async function snoozeAnswer(target: AnswerTarget, until: number): Promise<void> {
  const todo =
    target.kind === 'task' ? { id: target.taskId } : { messageId: target.messageId, blockIndex: target.blockIndex };
  await rpc.call('todos.snooze', { ...todo, until });
}

/** In the words that the agent gets, but without anything that was typed as a secret. */
export function answerSummary(block: AskBlock, answer: JsonObject): string {
  return hasSecretField(block) ? 'Sent' : summaryLine(answerText(block, answer));
}
