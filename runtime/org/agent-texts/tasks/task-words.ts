import { humanId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { assigneeOf, assignerOf, isOpenTask, isPaused, lastMoved } from '../../../../common/tasks/task-state.ts';
import { brief, countOf } from '../../../../common/text/cut-text.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import type { TaskReader } from './task-reader.ts';

/** "open", "paused by Dana", "waiting on Ben since Mon 2 Mar 09:00: the figures". */
export function taskStatusText(task: Task, reader: TaskReader, withReason = false): string {
  const { status, waitingOn } = task;
  if (status !== 'waiting' || !waitingOn) return status;
  if (isPaused(task)) return pausedBy(task, reader);
  const wait = `waiting on ${waitingOnWords(task, reader)} since ${reader.time(waitingOn.since)}`;
  return joined(': ', [wait, withReason && brief(waitingOn.why, 120)]);
}

/** A to-do's state, for lists. */
export function todoStatus(task: Task, reader: TaskReader): string {
  return isOpenTask(task) ? joined(', ', [task.private && 'only me', openTodoStatus(task, reader)]) : task.status;
}

function openTodoStatus(task: Task, reader: TaskReader): string {
  const wait = task.status === 'waiting' ? task.waitingOn : undefined;
  if (isPaused(task)) return pausedBy(task, reader);
  if (wait?.on === 'task') return `after ${wait.ids?.join(', ') || 'another to-do'}`;
  if (wait) {
    return joined(': ', [
      `waits on ${waitingOnWords(task, reader)} since ${reader.day(wait.since)}`,
      brief(wait.why, 100),
    ]);
  }
  return plannedText(task, reader) || `open since ${reader.day(task.createdAt)}`;
}

function pausedBy(task: Task, reader: TaskReader): string {
  return `paused by ${reader.nameOf(task.waitingOn?.who ?? humanId)}`;
}

/** Only people work by the calendar. */
export function plannedText(task: Task, reader: TaskReader): string {
  return task.assigneeKind === 'agent' || task.at === undefined ? '' : `at ${reader.slot(task)}`;
}

export function taskAgeText(task: Task, reader: TaskReader): string {
  const [created, moved] = [task.createdAt, lastMoved(task)].map(reader.time);
  return dotted([`Created on ${created}`, isOpenTask(task) && moved !== created && `Last moved ${moved}`]);
}

/** "☑ 2/5 · Next: Book the room"; empty without a plan. */
export function planProgress({ ledger }: Task, maxNextChars = 100): string {
  const steps = checklistOf(ledger);
  if (steps.length === 0) return '';
  const next = steps.find(({ done }) => !done);
  const count = `☑ ${steps.filter(({ done }) => done).length}/${steps.length}`;
  return dotted([count, next && `Next: ${brief(next.text, maxNextChars)}`]);
}

/** Empty for the reader's own task. */
export function whoseText(task: Task, reader: TaskReader): string {
  return assigneeOf(task) === reader.agentId ? '' : `${reader.ownerOf(task)}'s`;
}

export function giverText(task: Task, reader: TaskReader): string {
  const giver = assignerOf(task);
  return giver === reader.agentId || giver === systemId ? '' : `from ${reader.nameOf(giver)}`;
}

export function waitingOnWords({ waitingOn }: Pick<Task, 'waitingOn'>, { nameOf }: TaskReader): string {
  if (!waitingOn) return 'nothing';
  if (waitingOn.on === 'who' || waitingOn.on === 'paused') {
    return waitingOn.who ? nameOf(waitingOn.who) : 'someone';
  }
  return waitingOn.on === 'task' ? countOf(waitingOn.ids?.length ?? 0, 'task') : 'something outside';
}
