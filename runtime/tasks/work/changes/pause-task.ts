import { dropUndefined, setFields } from '../../../../common/columns.ts';
import { humanId, isPersonId, systemId } from '../../../../common/ids.ts';
import { isSentAlone, type Message } from '../../../../common/records/message.ts';
import type { Task, WaitingOn } from '../../../../common/records/task.ts';
import { recordFinalChange } from '../../../../common/tasks/changes.ts';
import { agentOwnerOf, isClosedStatus, isPaused, pausedWait, rootTaskId } from '../../../../common/tasks/task-state.ts';
import { capitalized, cutText } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { afterWrite } from '../after-write.ts';
import { leaveWork, takeUpComments } from '../giving/leave-work.ts';
import { quotedTitle } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';

export type PauseOptions = Pick<WaitingOn, 'byStop'>;

/** Nothing when there is nothing to pause. A running turn goes on. */
export function pauseTask(
  services: Services,
  before: Task,
  by: string,
  { byStop }: PauseOptions = {},
): Task | undefined {
  if (isClosedStatus(before.status) || isPaused(before)) return undefined;
  const task = services.tasks.mutate(before.id, (draft, now) => {
    setFields(draft, {
      status: 'waiting',
      waitingOn: dropUndefined({ ...pausedWait(by === systemId ? humanId : by, now), byStop }),
    });
    recordFinalChange(draft, by, now);
  });
  const owner = agentOwnerOf(task);
  if (owner) afterWrite(services, task, () => leaveWork(services, owner, task));
  services.tasks.line(task, { text: `Paused:${cutText(task.title, 60)}`, details: { status: task.status } }, by);
  return task;
}

/** Nothing when the task is not paused. */
export function resumeTask(services: Services, before: Task, by: string): Task | undefined {
  if (!isPaused(before)) return undefined;
  const task = services.tasks.mutate(before.id, (draft, now) => {
    setFields(draft, { status: 'open', waitingOn: undefined });
    draft.ledger.movedAt = now;
    recordFinalChange(draft, by, now);
  });
  services.tasks.line(task, { text: `Resumed:${cutText(task.title, 60)}`, details: { status: task.status } }, by);
  const owner = agentOwnerOf(task);
  const note = `${capitalized(memberDisplayName(services, by))} resumed my task ${quotedTitle(task, 120)}.`;
  const wake = { reason: 'task', taskId: task.id, note, wokenBy: wordsOfTasks(task) } as const;
  afterWrite(services, task, () => {
    // Naming the room lets one turn take both.
    const conversationId = takeUpComments(services, before);
    if (owner && owner !== by) wakeOrNotify(services, owner, { ...wake, conversationId });
  });
  return task;
}

/** Whoever paused work and then writes in its room, or answers one of its asks, wants it to go on. */
export function resumeOnReply(services: Services, line: Message): void {
  const { authorId } = line;
  if (line.silent || line.authorKind !== 'human' || isSentAlone(line)) return;
  if (authorId !== humanId && !isPersonId(authorId)) return;
  for (const task of workRepliedTo(services, line)) {
    if (!isPaused(task) || task.waitingOn?.who !== authorId) continue;
    guarded(services.log, 'resuming a paused task failed', () => services.tasks.resume(task.id, authorId), {
      taskId: task.id,
    });
  }
}

function workRepliedTo({ tasks }: Services, line: Message): Task[] {
  if (line.kind === 'text') {
    const root = tasks.get(line.conversationId);
    return root ? [root, ...root.steps] : [];
  }
  const answeredId = line.kind === 'answer' ? (line.meta.answer?.taskId ?? line.taskId) : undefined;
  const answered = answeredId ? tasks.get(answeredId) : undefined;
  const root = answered && tasks.get(rootTaskId(answered));
  return root ? [root] : [];
}
