import { humanId, systemId } from '../../../../common/ids.ts';
import type { Task, WaitingOn } from '../../../../common/records/task.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { assigneeOf, assignerOf, isOpenTask, isPaused, lastMoved } from '../../../../common/tasks/task-state.ts';
import { brief, countOf } from '../../../../common/text/cut-text.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import { dayAndTime, dayLabel, whenLabel } from '../../../../common/time/format-time.ts';
import type { Services } from '../../../services.ts';
import { behindTask } from '../../../visibility/behind-task.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { lookUp } from '../look-up.ts';

/** The agent that reads about tasks, with its words for members and times. */
export interface TaskWords {
  /** Empty when no agent reads. */
  agentId: string;
  zone: string;
  nameOf(memberId: string): string;
  ownerOf(task: Pick<Task, 'assigneeId' | 'assigneeKind'>): string;
  day(at: number): string;
  time(at: number): string;
  /** When a task is planned for; empty without a time. */
  slot(task: Task): string;
  /** Whose words the task holds, where a turn about the other one has rights that are not theirs; empty for the owner's. */
  whoseWords(task: Task, about?: Task): string;
}

/** The people whose words a task holds, and the other one doesn't. */
export function othersBehind(task: Task, about?: Task): string[] {
  const known = about ? behindTask(about) : [];
  return behindTask(task).filter((id) => !known.includes(id));
}

export function taskWords(services: Services, agentId: string, zone: string): TaskWords {
  const now = services.clock.now();
  const nameOf = (memberId: string) => lookUp(services, () => memberDisplayName(services, memberId)) ?? memberId;
  return {
    agentId,
    zone,
    nameOf,
    // It may have been called otherwise as its turn began.
    ownerOf: (task) => `${nameOf(assigneeOf(task))}${assigneeOf(task) === agentId ? ' (me)' : ''}`,
    day: (at) => dayLabel(at, zone, now),
    time: (at) => dayAndTime(at, zone, now),
    whoseWords(task, about) {
      const others = othersBehind(task, about);
      if (others.length === 0) return '';
      const whose = `words of ${namesOfColleagues(services, others)}`;
      const isMine = assigneeOf(task) === agentId;
      return isMine ? `${whose}: it gets a turn of its own, unless a line of ${nameOf(humanId)}'s asks for it` : whose;
    },
    slot: ({ at, minutes }) => (at === undefined ? '' : whenLabel({ at, minutes }, zone, now)),
  };
}

/** "open", "paused by Dana", "waiting on Ben since Mon 2 Mar 09:00: the figures". */
export function taskStatusText(task: Task, wording: TaskWords, withReason = false): string {
  const { status, waitingOn } = task;
  if (status !== 'waiting' || !waitingOn) return status;
  if (isPaused(task)) return pausedBy(task, wording);
  const wait = `waiting on ${waitingOnWords(task, wording)} since ${wording.time(waitingOn.since)}`;
  return joined(': ', [wait, withReason && brief(waitingOn.why, 120)]);
}

/** A to-do's state, for lists. */
export function todoStatus(task: Task, wording: TaskWords): string {
  return isOpenTask(task) ? joined(', ', [task.private && 'only me', openTodoStatus(task, wording)]) : task.status;
}

function openTodoStatus(task: Task, wording: TaskWords): string {
  const wait = task.status === 'waiting' ? task.waitingOn : undefined;
  if (isPaused(task)) return pausedBy(task, wording);
  if (wait?.on === 'task') return `after ${wait.ids?.join(', ') || 'another to-do'}`;
  if (wait) {
    return joined(': ', [
      `waits on ${waitingOnWords(task, wording)} since ${wording.day(wait.since)}`,
      brief(wait.why, 100),
    ]);
  }
  return plannedText(task, wording) || `open since ${wording.day(task.createdAt)}`;
}

function pausedBy(task: Task, wording: TaskWords): string {
  return `paused by ${wording.nameOf(task.waitingOn?.who ?? humanId)}`;
}

/** Agents plan none for themselves. Where one has it, a person has said it, and it no longer stands in the title. */
export function plannedText(task: Task, wording: TaskWords): string {
  return task.at === undefined ? '' : `at ${wording.slot(task)}`;
}

export function taskAgeText(task: Task, wording: TaskWords): string {
  const [created, moved] = [task.createdAt, lastMoved(task)].map(wording.time);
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

/** Empty for the wording's own task. */
export function whoseText(task: Task, wording: TaskWords): string {
  return assigneeOf(task) === wording.agentId ? '' : `${wording.ownerOf(task)}'s`;
}

export function giverText(task: Task, wording: TaskWords): string {
  const giver = assignerOf(task);
  return giver === wording.agentId || giver === systemId ? '' : `from ${wording.nameOf(giver)}`;
}

export function waitingOnWords({ waitingOn }: Pick<Task, 'waitingOn'>, wording: TaskWords): string {
  // A PC of a later version may know other waits.
  return waitingOn ? (awaited[waitingOn.on] ?? awaited.outside)(waitingOn, wording) : 'nothing';
}

const awaited: Record<WaitingOn['on'], (wait: WaitingOn, wording: TaskWords) => string> = {
  who: ({ who }, { nameOf }) => (who ? nameOf(who) : 'someone'),
  paused: (wait, wording) => awaited.who(wait, wording),
  task: ({ ids = [] }) => countOf(ids.length, 'task'),
  outside: () => 'something outside',
};
