import { batch, computed, signal } from '@preact/signals';
import { attentionOf, isHumanTodo, momentAt } from '../../../../common/tasks/attention.ts';
import { sortTasks, todoOrder } from '../../../../common/tasks/task-order.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { pageTimeZone } from '../calendar/calendar-window.ts';
import { byId } from '../record-lists.ts';
import { SignalMap } from '../signal-map.ts';
import { takesPart } from '../taking-part.ts';
import { afterLoad, finishedAt, type IncomingTask, mergeTasks, type TaskRecord } from './task-records.ts';

/** Without their steps. A view of one task follows only that task here. */
export const taskRecords = new SignalMap<TaskRecord>();
/** Apart from the rest, because the badge always follows them and need not follow the agents' work. */
const todoRecords = new SignalMap<TaskRecord>();

/** From when finished tasks are read and kept; 0 for none. */
export const finishedSince = signal(0);

/** Until then some open tasks may be missing, and none are counted. */
export const allTasksRead = signal(false);

export const humanTodos = computed(() => sortTasks(todoRecords.list.value.filter(takesPart), todoOrder));

/** The time for which attention is counted; it moves on whenever a to-do may have become due. */
export const attentionClock = signal(Date.now());
export const attentionMoment = computed(() => momentAt(attentionClock.value, pageTimeZone.value));
export const attentionCount = computed(
  () => humanTodos.value.filter((todo) => attentionOf(todo, attentionMoment.value) === 'needs').length,
);

export function putTask(task: IncomingTask): void {
  putTasks([task]);
}

export function putTasks(tasks: readonly IncomingTask[]): void {
  batch(() => mergeTasks({ get: (id) => taskRecords.peek(id), set: keep }, tasks));
}

export function removeTask(id: string): void {
  batch(() => {
    taskRecords.delete(id);
    todoRecords.delete(id);
  });
}

/** `readSince` is the time from which the load has read the finished tasks, if it has. */
export function replaceTasks(loaded: readonly IncomingTask[], readSince = 0): void {
  const records = afterLoad(byId(taskRecords.list.peek()), loaded, readSince);
  batch(() => {
    allTasksRead.value = true;
    taskRecords.replace(records);
    todoRecords.replace(byId([...records.values()].filter(isHumanTodo)));
  });
}

/** True when the period has changed: the caller then reads its finished tasks. */
export function setFinishedSince(since: number): boolean {
  if (since === finishedSince.peek()) return false;
  batch(() => {
    finishedSince.value = since;
    for (const task of taskRecords.list.peek()) {
      const parent = taskRecords.peek(task.parentId ?? '');
      if (!isOpenTask(task) && finishedAt(task) < since && !(parent && isOpenTask(parent))) removeTask(task.id);
    }
  });
  return true;
}

/** All open tasks, then the others that changed last. */
export function recentTasks(count: number): TaskRecord[] {
  const tasks = taskRecords.list.value;
  const others = tasks.filter((task) => !isOpenTask(task)).sort((a, b) => b.updatedAt - a.updatedAt);
  return [...tasks.filter(isOpenTask), ...others.slice(0, count)];
}

function keep(id: string, task: TaskRecord): void {
  taskRecords.set(id, task);
  if (isHumanTodo(task)) todoRecords.set(id, task);
  else todoRecords.delete(id);
}
