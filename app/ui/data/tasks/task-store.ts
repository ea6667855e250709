import { computed, signal } from '@preact/signals';
import { afterLoad, type IncomingTask, mergeTasks, type TaskRecords, withSteps } from './task-records.ts';

const taskRecords = signal<TaskRecords>(new Map());

export const tasksById = computed(() => withSteps(taskRecords.value));

export function putTask(task: IncomingTask): void {
  taskRecords.value = mergeTasks(taskRecords.peek(), [task]);
}

export function removeTask(id: string): void {
  const records = new Map(taskRecords.peek());
  if (records.delete(id)) taskRecords.value = records;
}

export function replaceTasks(loaded: readonly IncomingTask[]): void {
  taskRecords.value = afterLoad(taskRecords.peek(), loaded);
}

/** The id of a task's room; a step shares its parent's. */
export function taskRoomKey(task: { id: string; parentId?: string }): string {
  return task.parentId ?? task.id;
}
