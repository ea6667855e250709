import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { OrderedGroups } from './ordered-groups.ts';

const parts = new OrderedGroups();

taskRecords.watch((id) => {
  const task = taskRecords.peek(id);
  const order = task ? [Number(!isOpenTask(task)), task.sort, task.createdAt] : [];
  parts.put(id, task?.parentId ? { group: task.parentId, order } : undefined);
});

/** The open ones first. A view that asks follows only these tasks. */
export function partsOf(id: string): TaskRecord[] {
  return recordsOf(parts.idsIn(id));
}

export function recordsOf(ids: readonly string[]): TaskRecord[] {
  return ids.flatMap((id) => taskRecords.get(id) ?? []);
}

export function questOf({ parentId }: Task): TaskRecord | undefined {
  const parent = parentId ? taskRecords.get(parentId) : undefined;
  return parent?.kind === 'quest' ? parent : undefined;
}
