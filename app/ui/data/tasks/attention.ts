// Which of the person's to-dos need them now, and which belong to later.

import { humanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { assigneeOf, isOpenTask } from '../../../../common/tasks/task-state.ts';
import { hourMs } from '../../../../common/time/durations.ts';

const timerLeadMs = 12 * hourMs;

export function isHumanTodo(task: Task): boolean {
  return task.kind !== 'quest' && task.assigneeKind === 'human' && assigneeOf(task) === humanId && isOpenTask(task);
}

export function todoOrder(a: Task, b: Task): number {
  return (
    Number(a.status === 'waiting') - Number(b.status === 'waiting') ||
    (a.at ?? Number.MAX_VALUE) - (b.at ?? Number.MAX_VALUE) ||
    b.priority - a.priority ||
    a.createdAt - b.createdAt
  );
}

function timerAt({ widget, at }: Task): number | undefined {
  return widget?.type === 'timer' && Number.isFinite(at) ? at : undefined;
}

function timerDue(task: Task, now: number): boolean {
  return task.assigneeKind === 'human' && task.status === 'open' && (timerAt(task) ?? Infinity) <= now;
}

export function isDueLater(task: Task, now: number, endOfDay = nextMidnight(now)): boolean {
  const timer = timerAt(task);
  return timer === undefined ? task.at !== undefined && task.at >= endOfDay : timer - now > timerLeadMs;
}

export function needsAttentionNow(task: Task, now: number, endOfDay = nextMidnight(now)): boolean {
  if (timerDue(task, now) || (task.at ?? Infinity) < now) return true;
  return !isDueLater(task, now, endOfDay) && timerAt(task) === undefined && task.createdBy !== humanId;
}

export function countAttention(tasks: readonly Task[], now: number, endOfDay = nextMidnight(now)): number {
  return tasks.filter((task) => isHumanTodo(task) && needsAttentionNow(task, now, endOfDay)).length;
}

/** The next moment at which one of these rules may give another answer. */
export function nextDueAt(todos: readonly Task[], now: number): number | undefined {
  const moments = todos
    .filter(isHumanTodo)
    .flatMap((todo) => (todo.at === undefined ? [] : [todo.at, (timerAt(todo) ?? 0) - timerLeadMs, nextMidnight(now)]))
    .filter((at) => at > now);
  return moments.length > 0 ? Math.min(...moments) : undefined;
}

export function nextMidnight(now: number): number {
  return new Date(now).setHours(24, 0, 0, 0);
}
