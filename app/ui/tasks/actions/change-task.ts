import { isOthersWords } from '../../../../common/dictation/others-words.ts';
import { isHumanId, newId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import { isMailSource } from '../../../../common/origin.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import type { ChecklistItem, TaskChange } from '../../../../common/records/task-ledger.ts';
import { isOpenTask, teamWord } from '../../../../common/tasks/task-state.ts';
import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { maxTaskTitle } from '../../../../common/written-limits.ts';
import { askText, confirmDialog, confirmGiven } from '../../controls/layers/ask.ts';
import { runOrNotify, showToast, undoMs } from '../../controls/notices/toasts.ts';
import { press } from '../../conversation/outbox/press.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { authorName } from '../../data/organisation.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { doneCountOf } from '../../data/tasks/done-count.ts';
import { putTask, removeTask } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { goTo, route } from '../../foundation/routes/router.ts';
import { partsOf } from '../board/task-parts.ts';
import { wordsOfTask } from '../task-texts.ts';

// What the person does to a task: one call each, whose answer goes into the store. A failure is told and gives nothing.

/** So long the person can take a removal back from its notice. */

/** Nobody reads more of it in a dialog. */
const maxShown = 4000;

type Patch = Sent<'tasks.update'>['patch'];

export function takeTask(
  call: Promise<TaskView | undefined>,
  failureTitle: string,
  toast?: string,
): Promise<TaskView | undefined> {
  return runOrNotify(async () => {
    const task = await call;
    // It waits for a link, and shows as it will be.
    if (!task) return undefined;
    putTask(task);
    if (toast) showToast({ title: toast, body: task.title }, 3000);
    return task;
  }, failureTitle);
}

/** With `rev`, only while nobody else has changed the task. */
export function updateTask({ id }: Task, patch: Patch, failureTitle: string, rev?: number) {
  return takeTask(rpc.call('tasks.update', { id, rev, patch }), failureTitle);
}

export function tickItem(task: Task, { id, text }: ChecklistItem, done: boolean) {
  const call = { method: 'tasks.update', params: { id: task.id, patch: { tick: { id, text, done } } } } as const;
  return takeTask(press(call, { task, title: text }), 'Could not update the checklist');
}

/** Also without a link. */
function finish(task: Task, params: Omit<Sent<'tasks.finish'>, 'id' | 'clientId'>) {
  const call = { method: 'tasks.finish', params: { id: task.id, ...params, clientId: newId('up') } } as const;
  return press(call, { task, title: task.title });
}

export async function renameTask(task: Task): Promise<void> {
  let pasted: true | undefined;
  const onPasted = (words: string) => {
    if (isOthersWords(words)) pasted = true;
  };
  const title = await askText({
    title: 'Rename task',
    label: 'Task name',
    maxChars: maxTaskTitle,
    value: task.title,
    onPasted,
  });
  if (!title || title === task.title) return;
  const call = rpc.call('tasks.update', { id: task.id, rev: task.rev, patch: { title }, pasted });
  await takeTask(call, 'Could not rename it');
}

export async function giveTask(task: Task, to: string, toast?: string) {
  const seenRev = await readBeforeGiving(task, to);
  if (seenRev === null) return undefined;
  return takeTask(rpc.call('tasks.give', { id: task.id, to, seenRev }), 'Could not give it', toast);
}

export function sendToTeam(task: Task) {
  return giveTask(task, teamWord, 'Given on – Tamsel picks its owner');
}

/** The last change of the task as it is given, and none that somebody has made since. With `by`, the last of theirs. */
export function undoTask({ id, ledger }: Task, by?: string) {
  const isMeant = (change: TaskChange) => change.undone === undefined && change.by === (by ?? change.by);
  const changeId = ledger.changes?.findLast(isMeant)?.id;
  return takeTask(rpc.call('tasks.undo', { id, changeId }), 'Nothing to undo', 'Undone');
}

export async function finishTodo(task: Task, answer?: JsonObject) {
  const doneCount = doneCountOf(task);
  const done = await takeTask(finish(task, { answer, doneCount }), 'Could not complete');
  // It leaves for its next time, so its row may be gone from sight.
  if (done && doneCount !== undefined && isOpenTask(done)) {
    showToast(
      { title: 'Done for this time', body: task.title, action: { label: 'Undo', run: () => undoTask(done) } },
      undoMs,
    );
  }
  return done;
}

export async function closeTask(task: Task, status: 'done' | 'dropped'): Promise<void> {
  const dropping = status === 'dropped';
  const openParts = task.kind === 'quest' ? partsOf(task.id).filter(isOpenTask).length : 0;
  const question = {
    title: dropping ? 'Drop this task?' : 'Close this task as done?',
    body: `${task.title}.${openPartsText(openParts)}`,
    confirmLabel: dropping ? 'Drop task' : 'Done',
  };
  if ((dropping || openParts > 0) && !(await confirmDialog(question))) return;
  await takeTask(
    finish(task, { status: dropping ? status : undefined }),
    dropping ? 'Could not drop it' : 'Could not complete',
  );
}

export async function deleteTask({ id, kind, title }: Task): Promise<void> {
  const gone =
    kind === 'quest' ? 'and its parts are removed, with all their messages' : 'is removed, with its messages';
  const body = `“${title}” ${gone}.`;
  if (!(await confirmDialog({ title: 'Delete this task?', body, confirmLabel: 'Delete', danger: true }))) return;
  await takeAway(id, () => rpc.call('tasks.delete', { id }), 'Could not delete');
}

/** An open one is only dropped, which can be undone. */
export async function removeTodo(todo: Task): Promise<void> {
  const { id, title } = todo;
  if (!isOpenTask(todo)) return takeAway(id, () => rpc.call('todos.remove', { id }), 'Could not remove it');
  const leave = leaving(id);
  const removed = await takeTask(finish(todo, { status: 'dropped' }), 'Could not remove it');
  if (!removed) return;
  leave();
  showToast({ title: 'Removed', body: title, action: { label: 'Undo', run: () => undoTask(removed) } }, undoMs);
}

async function takeAway(id: string, call: () => Promise<unknown>, failureTitle: string): Promise<void> {
  const leave = leaving(id);
  await runOrNotify(async () => {
    await call();
    removeTask(id);
    leave();
  }, failureTitle);
}

/** Leaves the task's room if it is shown now. */
function leaving(id: string): () => void {
  const shown = route.peek();
  const isShown = shown.view === 'tasks' && (shown.task === id || currentChatId.peek() === id);
  return () => isShown && goTo.tasks();
}

function openPartsText(count: number): string {
  return ['', ' Its open part ends with it.'][count] ?? ` Its ${count} open parts end with it.`;
}

/**
 * What somebody outside the company wants becomes the person's own order once they have read all of it. Gives the revision
 * that they read, or null when they changed their mind.
 */
async function readBeforeGiving(task: Task, to: string): Promise<number | undefined | null> {
  const wisher = outsideWisher(task);
  // No colleague's reading makes them the owner's.
  if (!wisher || isHumanId(to) || seesAsColleague(task)) return undefined;
  const name = to === teamWord ? 'the team' : authorName(to);
  const text = wordsOfTask(task);
  const missing = text.length - maxShown;
  const rest = missing > 0 ? `\n[${countOf(missing, 'character')} more, which are not shown here]` : '';
  const isRead = await confirmGiven({
    title: `Give this to ${name}?`,
    given: `${firstChars(text, maxShown)}${rest}`,
    note: `This is what ${wisher} wants. Read to the end, it becomes your own order. Otherwise you are asked before anything is changed or sent for it.`,
    confirmLabel: 'Give',
  });
  if (isRead === undefined) return null;
  return isRead && missing <= 0 ? task.rev : undefined;
}

/** Nothing where all of it is the wish of people in the company. */
function outsideWisher({ ledger, waitingOn }: Task): string | undefined {
  const outside = [...(ledger.behind ?? []), ...(waitingOn?.behind ?? [])].filter((id) => !isHumanId(id));
  if (outside.length === 0) return undefined;
  return outside.every(isMailSource) ? 'the sender of a mail' : 'somebody outside the company';
}
