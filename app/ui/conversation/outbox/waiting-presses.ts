// Ticks and answers that were pressed without a link: how they show until they are out, and what becomes of them.

import { effect } from '@preact/signals';
import { attempt } from '../../../../common/attempt.ts';
import { readWaited } from '../../../../common/chats/written-at.ts';
import { errorText } from '../../../../common/errors.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { Result } from '../../../../common/methods/methods.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { storeSteps, withTick } from '../../../../common/tasks/steps.ts';
import { lastMoved } from '../../../../common/tasks/task-state.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { closeToasts, showToast } from '../../controls/notices/toasts.ts';
import { outlastLoad } from '../../data/load/load-all.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import type { Outcome } from '../../data/storage/outbox-delivery.ts';
import { putTask, putTasks, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../foundation/link/rpc-error.ts';
import { markAnswered } from '../blocks/asks/receipts.ts';
import { type KeptCall, type StoredPress, waitingPresses } from './stored-press.ts';

/** Of the notice that a press waits. */
export const keptTag = 'kept-press';

/** A later press on the same thing takes the place of the earlier one. The ids in it follow when they move. */
export function pressId({ method, params }: KeptCall): string {
  if (method === 'blocks.answer') return `press:${params.messageId}:${params.blockIndex}`;
  if (method === 'tasks.answerCard') return `press:${params.ids.join(':')}`;
  if (method === 'tasks.addLine') return `press:${params.clientId}`;
  const tick = method === 'tasks.update' && params.patch?.tick;
  return `press:${params.id}${tick ? `:${tick.id}` : ''}`;
}

/** What this page's own presses have made of a task that nobody else has touched. Later ones rest on that. */
const ownChanges = new Map<string, NonNullable<StoredPress['seen']>>();

/** Left behind by an earlier page. */
export function showPress(stored: StoredPress): void {
  waitingPresses.set(stored.id, stored);
  const { receipt } = stored;
  if (receipt) markAnswered(receipt.target, receipt.words);
  // What the browser kept of the last visit is older.
  const stop = effect(() => {
    if (!storeLoaded.value) return;
    queueMicrotask(() => {
      stop();
      if (isWaiting(stored)) showAsPressed(stored);
    });
  });
}

export async function deliverPress(stored: StoredPress): Promise<Outcome> {
  if (isOver(stored)) {
    waitingPresses.delete(stored.id);
    return 'sent';
  }
  // From here on it may have arrived, and nobody can take it back by that notice.
  closeToasts(({ tag }) => tag === keptTag);
  // The lists that a new link brings may come before the answer.
  outlastLoad(() => isWaiting(stored) && showAsPressed(stored));
  const outcome = await sendCall(withSeen(stored)).then(
    (answer) => taken(stored, answer),
    (error) => (isPassingFailure(error) || !rpc.isOpen ? 'waiting' : refused(stored, error)),
  );
  if (outcome !== 'waiting' && isWaiting(stored)) waitingPresses.delete(stored.id);
  return outcome;
}

/** Put off until a time that has come. */
function isOver({ call }: StoredPress): boolean {
  return call.method === 'todos.snooze' && (call.params.until ?? Infinity) < Date.now() + minuteMs;
}

/** Unless it was taken back, or a later one stands in its place. */
function isWaiting({ id, at }: StoredPress): boolean {
  return waitingPresses.peek(id)?.at === at;
}

export function showAsPressed({ call, seen }: StoredPress): void {
  const task = seen && taskRecords.peek(seen.id);
  // Somebody else's change shows as it is.
  if (task && task.rev <= newestSeen(seen).rev) putTask(asPressed(task, call));
}

function asPressed<Held extends Task>(task: Held, { method, params }: KeptCall): Held {
  if (method === 'blocks.answer' || method === 'tasks.finish')
    return { ...task, status: (method === 'tasks.finish' && params.status) || 'done', completedAt: Date.now() };
  if (method === 'todos.snooze') return { ...task, at: params.until ?? task.at };
  if (method === 'todos.decline') return { ...task, status: 'dropped', completedAt: Date.now() };
  const tick = method === 'tasks.update' && params.patch?.tick;
  if (!tick) return task;
  const ledger = structuredClone(task.ledger);
  attempt(() => storeSteps(ledger, withTick(ledger, tick)));
  return { ...task, ledger };
}

export function sendCall({ method, params }: KeptCall): Promise<unknown> {
  return rpc.call(method, params as never);
}

function taken({ seen, call }: StoredPress, answer: unknown): Outcome {
  const { tasks: made, failed = [] } = call.method === 'tasks.addLine' ? (answer as Result<'tasks.addLine'>) : {};
  if (failed.length > 0) showToast({ title: 'Could not add it', body: failed.join(' · '), tone: 'error' }, 0);
  const tasks = [made ?? answer].flat().filter((one) => isPlainObject(one) && 'rev' in one) as TaskView[];
  putTasks(tasks);
  const [task] = tasks;
  if (!seen || !task) return 'sent';
  if (task.rev === newestSeen(seen).rev + 1)
    ownChanges.set(seen.id, { ...seen, rev: task.rev, movedAt: lastMoved(task) });
  return 'sent';
}

async function refused({ seen, title }: StoredPress, error: unknown): Promise<Outcome> {
  const notice = { title: `Not done: ${title}`, body: errorText(error), taskId: seen?.id, overList: true } as const;
  showToast({ ...notice, tone: 'error' }, 0);
  if (seen)
    await rpc.call('tasks.get', { id: seen.id }).then(
      (task) => outlastLoad(() => putTask(task)),
      () => {},
    );
  return 'refused';
}

function withSeen({ call, seen, at }: StoredPress): KeptCall {
  // "In an hour" counts from when it was typed.
  if (call.method === 'tasks.addLine')
    return { ...call, params: { ...call.params, waitedMs: readWaited(Date.now() - at) } };
  if (!seen) return call;
  const { movedAt } = newestSeen(seen);
  if (call.method === 'todos.decline') return { ...call, params: { ...call.params, movedAt } };
  // A repeating to-do goes by how often it was done.
  if (call.method !== 'tasks.finish' || call.params.doneCount !== undefined) return call;
  return { ...call, params: { ...call.params, movedAt } };
}

function newestSeen(seen: NonNullable<StoredPress['seen']>): NonNullable<StoredPress['seen']> {
  const own = ownChanges.get(seen.id);
  return own && own.rev > seen.rev ? own : seen;
}
