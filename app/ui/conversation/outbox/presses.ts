// Ticks and answers that are pressed without a link wait among the lines, and go out in the order of the presses.

import { effect } from '@preact/signals';
import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import type { Result } from '../../../../common/methods/methods.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { storeSteps, withTick } from '../../../../common/tasks/steps.ts';
import { lastMoved } from '../../../../common/tasks/task-state.ts';
import { closeToasts, showToast } from '../../controls/notices/toasts.ts';
import { outlastLoad } from '../../data/load/load-all.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import type { Outcome } from '../../data/storage/outbox-delivery.ts';
import { putTask, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith, isPassingFailure } from '../../foundation/link/rpc-error.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { keepPress, sendWaiting, takePressBack } from './message-outbox.ts';
import type { KeptCall, StoredPress } from './stored-press.ts';

type AnswerOf<Call extends KeptCall> = Result<Call['method']>;

interface PressedOn {
  task?: Task;
  title: string;
  receipt?: StoredPress['receipt'];
  /** It must not arrive hours later, or be kept in a browser. */
  countsNow?: boolean;
}

const keptTag = 'kept-press';

/** Those that wait, as far as this page knows. No later press may overtake them. */
const waiting = new Set<string>();

/** What this page's own presses have made of a task that nobody else has touched. Later ones rest on that. */
const ownChanges = new Map<string, NonNullable<StoredPress['seen']>>();

/** The runtime's answer; nothing when the press has to wait for a link. It shows as done then, and survives a reload. */
export async function press<Call extends KeptCall>(call: Call, on: PressedOn): Promise<AnswerOf<Call> | undefined> {
  if (on.countsNow) refuseWithoutLink();
  else if (rpc.isOpen && waiting.size > 0) await sendWaiting();
  if (rpc.isOpen) {
    try {
      return (await send(call)) as AnswerOf<Call>;
    } catch (error) {
      if (on.countsNow || !failedWith(error, 'unavailable') || rpc.isOpen) throw error;
    }
  }
  await keep(call, on);
  return undefined;
}

/** For a yes that counts only now: an agent's step would else be let through hours later. */
export function refuseWithoutLink(): void {
  if (rpc.isOpen) return;
  throw new Error(pcText('This PC can’t be reached, and this counts only now. Answer it again once you are connected.'));
}

async function keep(call: KeptCall, { task, title, receipt }: PressedOn): Promise<void> {
  const seen = task && { id: task.id, rev: task.rev, movedAt: lastMoved(task) };
  const stored: StoredPress = { id: idOf(call), at: Date.now(), call, title, seen, receipt };
  const before = task && taskRecords.peek(task.id);
  waiting.add(stored.id);
  show(stored);
  const undo = async () => {
    if (!waiting.delete(stored.id)) return;
    await takePressBack(stored.id);
    if (before) putTask(before);
  };
  const action = before && !receipt ? { label: 'Undo', run: undo } : undefined;
  if (!rpc.isOpen) showToast({ title: 'Goes out once you are connected', body: title, tag: keptTag, action });
  await keepPress(stored);
}

/** Left behind by an earlier page. */
export function showPress(stored: StoredPress): void {
  waiting.add(stored.id);
  const { receipt } = stored;
  if (receipt) void import('../blocks/asks/answers.ts').then((answers) => answers.markAnswered(receipt.target, receipt.words));
  // What the browser kept of the last visit is older.
  const stop = effect(() => {
    if (!storeLoaded.value) return;
    queueMicrotask(() => {
      stop();
      if (waiting.has(stored.id)) show(stored);
    });
  });
}

export async function deliverPress(stored: StoredPress): Promise<Outcome> {
  // The lists that a new link brings may come before the answer.
  outlastLoad(() => waiting.has(stored.id) && show(stored));
  const outcome = await send(withSeen(stored)).then(
    (answer) => taken(stored, answer),
    (error) => (isPassingFailure(error) || !rpc.isOpen ? 'waiting' : refused(stored, error)),
  );
  if (outcome === 'waiting') return outcome;
  waiting.delete(stored.id);
  closeToasts(({ tag }) => tag === keptTag);
  return outcome;
}

function show({ call, seen }: StoredPress): void {
  const task = seen && taskRecords.peek(seen.id);
  // Somebody else's change shows as it is.
  if (task && task.rev <= newestSeen(seen).rev) putTask(asPressed(task, call));
}

function asPressed<Held extends Task>(task: Held, { method, params }: KeptCall): Held {
  if (method === 'blocks.answer' || method === 'tasks.finish')
    return { ...task, status: (method === 'tasks.finish' && params.status) || 'done', completedAt: Date.now() };
  if (method === 'todos.decline') return { ...task, status: 'dropped', completedAt: Date.now() };
  const { tick } = params.patch ?? {};
  const ledger = structuredClone(task.ledger);
  if (tick) attempt(() => storeSteps(ledger, withTick(ledger, tick)));
  return { ...task, ledger };
}

function idOf({ method, params }: KeptCall): string {
  if (method === 'blocks.answer') return `press ${params.messageId} ${params.blockIndex}`;
  const tick = method === 'tasks.update' && params.patch?.tick;
  return `press ${params.id}${tick ? ` ${tick.id}` : ''}`;
}

function send({ method, params }: KeptCall): Promise<unknown> {
  return rpc.call(method, params as never);
}

function taken({ seen }: StoredPress, answer: unknown): Outcome {
  const task = answer as TaskView | undefined;
  if (!seen || !task?.id) return 'sent';
  putTask(task);
  if (task.rev === newestSeen(seen).rev + 1) ownChanges.set(seen.id, { ...seen, rev: task.rev, movedAt: lastMoved(task) });
  return 'sent';
}

async function refused({ seen, title }: StoredPress, error: unknown): Promise<Outcome> {
  showToast({ title: `Not done: ${title}`, body: errorText(error), tone: 'error', taskId: seen?.id }, 0);
  if (seen) await rpc.call('tasks.get', { id: seen.id }).then((task) => outlastLoad(() => putTask(task)), () => {});
  return 'refused';
}

function withSeen({ call, seen }: StoredPress): KeptCall {
  // A repeating to-do goes by how often it was done.
  if (call.method !== 'tasks.finish' || !seen || call.params.doneCount !== undefined) return call;
  return { ...call, params: { ...call.params, movedAt: newestSeen(seen).movedAt } };
}

function newestSeen(seen: NonNullable<StoredPress['seen']>): NonNullable<StoredPress['seen']> {
  const own = ownChanges.get(seen.id);
  return own && own.rev > seen.rev ? own : seen;
}
