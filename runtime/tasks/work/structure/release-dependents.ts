import { setFields } from '../../../../common/columns.ts';
import { isPersonId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { agentOwnerOf, assigneeOf, isClosedStatus, waitsOnTasks } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../../common/text/plain-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wakeIds } from '../../../turns/dispatch/claim-work.ts';
import { byPeople, wordsOfTasks } from '../../../turns/input/words-of.ts';
import type { Wake } from '../../wakes/wake.ts';
import { endHeardAt } from '../announcements/news-of-end.ts';
import { resultText } from '../announcements/result-text.ts';
import { isPrivateWork } from '../is-private-work.ts';
import type { TaskEdit } from '../mutate-task.ts';
import { stopWaitingTurns } from '../taken/stop-task-turns.ts';
import { quotedTitle, titleAndId } from '../texts.ts';
import { type WorkWake, wakeOrNotify } from '../wake-or-notify.ts';
import { applyDependencies, awaitedIds, maxDependencies, openAmong } from './dependencies.ts';
import { questOf } from './quest-rules.ts';

const isFree = 'Nothing else is ahead of';

type Ending = 'done' | 'dropped' | 'removed';

/** Lets go the work that waited on a task that has ended. `toldAlready` is an agent that needs no wake for it. */
export function releaseDependents(services: Services, ended: Task, how: Ending, toldAlready?: string): void {
  const released = services.tasks.repo.waitingBehind(ended.id).flatMap((taskId) => {
    const release = () => releaseWhenFree(services, taskId, ended.id);
    return guarded(services.log, 'a task waiting on another was not released', release, { taskId }) ?? [];
  });
  for (const task of released.filter(({ assigneeKind }) => assigneeKind === 'human')) {
    const title = `Ready: ${cutText(task.title, 80)}`;
    const isHidden = isPersonId(assigneeOf(task)) && isPrivateWork(services, ended);
    const body = isHidden ? 'Nothing else is ahead of it.' : noticeBody(ended, how);
    wakeOrNotify(services, assigneeOf(task), { kind: 'todo', title, body, taskId: task.id });
  }
  for (const agentId of new Set(released.flatMap((task) => agentOwnerOf(task) ?? []))) {
    const own = released.filter((task) => agentOwnerOf(task) === agentId);
    if (agentId === toldAlready) continue;
    for (const { tasks, key } of byPeople(own))
      wakeOrNotify(services, agentId, {
        ...releaseWake(services, ended, how, tasks, key),
        dueAt: endHeardAt(services, ended),
      });
  }
}

/** Repairs a wait whose release was missed: every task it names exists and has ended. Says whether it did. */
export function releaseStuckWait(services: Services, task: Task): boolean {
  const awaited = waitsOnTasks(task) ? awaitedIds(task).map((id) => services.tasks.repo.get(id)) : [];
  const last = awaited.at(-1);
  if (!last || !isClosedStatus(last.status) || !awaited.every((work) => isClosedStatus(work?.status))) return false;
  const released = releaseWhenFree(services, task.id, last.id);
  const owner = released && agentOwnerOf(released);
  if (owner) wakeOrNotify(services, owner, releaseWake(services, last, last.status, [released]));
  return released !== undefined;
}

/** Gives the task when nothing is ahead of it any more. */
function releaseWhenFree(services: Services, taskId: string, endedId: string): Task | undefined {
  const { tasks } = services;
  const task = tasks.repo.get(taskId);
  // The to-dos of a closed quest are being dropped one by one; none of them is ready in between.
  if (!task || !waitsOnTasks(task) || isClosedStatus(questOf(services, task)?.status)) return undefined;
  const ids = openAmong(services, awaitedIds(task)).map(({ id }) => id);
  if (ids.length > 0) {
    const narrow: TaskEdit = ({ waitingOn, ledger }, now) => {
      if (waitingOn) setFields(waitingOn, { ids });
      ledger.released = releasedBy(ledger, endedId, now);
    };
    tasks.emit(tasks.mutate(taskId, narrow));
    return undefined;
  }
  const released = tasks.mutate(taskId, (draft, now) => {
    setFields(draft, { status: 'open', waitingOn: undefined });
    draft.ledger.movedAt = now;
    draft.ledger.released = releasedBy(draft.ledger, endedId, now);
  });
  tasks.line(released, { text: `Ready: ${cutText(released.title, 60)}`, details: { status: 'open' } });
  tasks.emit(released);
  return released;
}

/** With that end, too, for which it waited no longer. */
export function releasedBy({ released }: TaskLedger, endedId: string, at: number): TaskLedger['released'] {
  return { at, by: [...new Set([...(released?.by ?? []), endedId])].slice(-maxDependencies) };
}

/** The end of that task was undone: what it had let go waits again, also when somebody has begun with it. An earlier end stands. */
export function waitAgain(services: Services, reopened: Task, endedAt: number | undefined, by: string): void {
  const { tasks, wakes } = services;
  for (const id of tasks.repo.releasedBy(reopened.id)) {
    const before = tasks.require(id);
    if (endedAt !== undefined && (before.ledger.released?.at ?? 0) < endedAt) continue;
    // It may wait for something else by now, and goes by that.
    if (before.status === 'waiting' && !waitsOnTasks(before)) continue;
    const task = tasks.mutate(id, (draft, now) => {
      const { since = now, ids = [], ...wait } = draft.waitingOn ?? { on: 'task', why: '' };
      Object.assign(draft, { status: 'waiting', waitingOn: { ...wait, since, ids: [...ids, reopened.id] } });
      const { at = now, by: others = [] } = draft.ledger.released ?? {};
      draft.ledger.released = { at, by: others.filter((other) => other !== reopened.id) };
      applyDependencies(services, draft, draft.dependsOn ?? [], now);
    });
    tasks.emit(task);
    if (before.status === 'open') tellItWaits(services, task, reopened, by);
    const owner = agentOwnerOf(task);
    const isNews = ({ note = '' }: Wake) =>
      note
        .split('\n\n')
        .every((text) => text.startsWith(`${quotedTitle(reopened, 80)}, which `) && text.includes(isFree));
    if (owner) wakes.done(wakeIds(wakes.waiting([owner]).filter(isNews)));
  }
}

/** Whether another PC has had the task wait again for what had let it go. */
export function hasToWaitAgain(before: Task, after: Task): boolean {
  const ids = waitsOnTasks(after) ? awaitedIds(after) : [];
  return before.status === 'open' && before.ledger.released?.by.some((id) => ids.includes(id)) === true;
}

function tellItWaits(services: Services, task: Task, reopened: Task, by: string): void {
  const text = `Waits again: ${cutText(task.title, 60)}`;
  services.tasks.line(task, { text, details: { status: 'waiting' } }, by);
  stopWaitingTurns(services, task, by);
  if (task.assigneeKind !== 'human') return;
  const isHidden = isPersonId(assigneeOf(task)) && isPrivateWork(services, reopened);
  const body = isHidden ? 'Something else is ahead of it again.' : `${quotedTitle(reopened, 60)} is open again.`;
  const title = `Waits again: ${cutText(task.title, 80)}`;
  wakeOrNotify(services, assigneeOf(task), { kind: 'todo', title, body, taskId: task.id });
}

function noticeBody(ended: Task, how: Ending): string {
  const title = quotedTitle(ended, 60);
  if (how !== 'done') return `${title} was ${how}.`;
  return ended.result?.summary ? `${title}: ${plainSnippet(ended.result.summary, 200)}` : `${title} is done.`;
}

/** Of the news that an agent's task can begin, which says nothing more once the task is done. */
export function readyKey(taskId: string): string {
  return `ready:${taskId}`;
}

function releaseWake(services: Services, ended: Task, how: Ending, released: Task[], people = ''): WorkWake {
  // Its title and result are read too.
  const wokenBy = wordsOfTasks(ended, ...released);
  const summary = how === 'done' && ended.result?.summary ? `: ${resultText(services, ended, 400)}` : '';
  const news = (which: string) =>
    `${quotedTitle(ended, 80)}, which ${which} waited on, is ${how}${summary}`.replace(/[.…]?$/, '.');
  const [first] = released;
  if (first && released.length === 1) {
    const note = `${news(`my task ${quotedTitle(first, 80)}`)} ${isFree} it.`;
    // What a person wrote about their part is read all the same.
    const key = ended.assigneeKind === 'human' ? undefined : readyKey(first.id);
    return { reason: 'child', key, taskId: first.id, note, wokenBy };
  }
  const list = released.map((task) => titleAndId(task, 80)).join(', ');
  return {
    reason: 'child',
    wokenBy,
    key: `after:${ended.id}:${people}`,
    taskId: released.every(({ parentId }) => parentId === first?.parentId) ? first?.parentId : undefined,
    note: `${news(`${released.length} of my tasks`)} ${isFree} them: ${list}.`,
  };
}
