import { systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, isClosedStatus, rootTaskId, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import { capitalized, cutText } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { taskRoomIdFor } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { afterWrite } from '../after-write.ts';
import { questOwnedBy } from '../structure/quest-rules.ts';
import { questReopened } from '../structure/quest-todos.ts';
import { quotedTitle, titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { differences } from './differences.ts';
import { tellWorkers } from './tell-workers.ts';

const searchedLines = 50;

/** What follows a change that did not finish the task. */
export function tellChanged(services: Services, before: Task, after: Task, by: string): void {
  const reopened = isClosedStatus(before.status) && !isClosedStatus(after.status);
  if (after.parentId !== before.parentId) services.tasks.emitStored(before.parentId, after.parentId);
  else if (reopened) services.tasks.emitStored(after.parentId);
  if (by !== systemId) {
    afterWrite(
      services,
      after,
      () => postDifferences(services, before, after, by),
      () => tellWorkers(services, before, after, by),
    );
  }

  const sameWait = after.waitingOn?.why === before.waitingOn?.why && after.waitingOn?.who === before.waitingOn?.who;
  if (after.status === before.status && sameWait) return;
  if (after.status === 'waiting' && before.status === 'waiting') {
    guarded(services.log, 'the last wait line was not replaced', () => takeBackWaitLine(services, after), {
      taskId: after.id,
    });
  }
  services.tasks.line(after, { text: statusText(after, reopened), details: { status: after.status } }, by);
  afterWrite(
    services,
    after,
    () => (after.status === 'waiting' ? wakeAwaited(services, after, by) : wakeOwner(services, before, after, by)),
    () => reopened && questReopened(services, after, before.completedAt ?? 0, by),
  );
}

function postDifferences(services: Services, before: Task, after: Task, by: string): void {
  const text = differences(services, before, after);
  if (!text) return;
  // An agent of the room is the line's author; anybody else has to be named.
  const roomId = isLiveAgentId(services, by) ? taskRoomIdFor(services, after) : undefined;
  const isAuthor = roomId !== undefined && services.chats.isMember(roomId, by);
  services.tasks.line(after, { text: isAuthor ? text : `${text} (by ${memberDisplayName(services, by)})` }, by);
}

function takeBackWaitLine({ chats }: Services, task: Task): void {
  const last = chats
    .messages(rootTaskId(task), { limit: searchedLines })
    .findLast(({ meta: { status } }) => status?.details?.taskId === task.id && status.details.status);
  if (last?.meta.status?.details?.status === 'waiting') chats.removeMessage(last.id, systemId);
}

function statusText(task: Task, reopened: boolean): string {
  const title = cutText(task.title, 60);
  if (task.status !== 'waiting') return `${reopened ? 'Reopened' : 'Open again'}: ${title}`;
  return task.waitingOn ? `Waiting: ${title} · ${cutText(task.waitingOn.why, 80)}` : `Waiting: ${title}`;
}

function wakeAwaited(services: Services, task: Task, by: string): void {
  const { on, who, why = '' } = task.waitingOn ?? {};
  if (on !== 'who' || !who || who === task.assigneeId || who === by) return;
  const waiter = capitalized(memberDisplayName(services, task.assigneeId ?? by));
  const note = `${waiter} waits on me for ${titleAndId(task, 120)}: ${cutText(why, 240)}`;
  const questId = questOwnedBy(services, task, who)?.id;
  const about = { taskId: questId, key: `waits:${task.id}`, note, wokenBy: wordsOfTasks(task) };
  wakeOrNotify(services, who, { ...about, reason: questId ? 'task' : 'message' });
}

function wakeOwner(services: Services, before: Task, after: Task, by: string): void {
  const owner = agentOwnerOf(after);
  if (after.status !== 'open' || !owner || owner === by) return;
  const title = quotedTitle(after, 120);
  const what = waitsOnMember(before, by)
    ? `ended my wait on them in ${title} – it is mine to move again; whether they gave what I waited for, only their own words say, not this line.`
    : `${isClosedStatus(before.status) ? 'reopened' : 'opened'} my task ${title} again.`;
  wakeOrNotify(services, owner, {
    reason: 'task',
    taskId: after.id,
    note: `${capitalized(memberDisplayName(services, by))} ${what}`,
    wokenBy: wordsOfTasks(after),
  });
}
