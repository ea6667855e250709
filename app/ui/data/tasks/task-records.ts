import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';

/** Steps are records of their own. */
export type TaskRecord = Omit<TaskView, 'steps' | 'progress'>;
export type IncomingTask = Task & Partial<TaskView>;

interface Records {
  get(id: string): TaskRecord | undefined;
  set(id: string, task: TaskRecord): unknown;
}

export function finishedAt({ completedAt, updatedAt }: Task): number {
  return completedAt ?? updatedAt;
}

/** By revision, so that a late answer never overwrites a newer record. */
export function mergeTasks<Held extends Records>(records: Held, tasks: readonly IncomingTask[]): Held {
  const merge = ({ steps = [], progress: _, ...task }: IncomingTask, replacesEqual: boolean): void => {
    const old = records.get(task.id);
    if (!old || task.rev > old.rev || (replacesEqual && task.rev === old.rev)) {
      // Only the view's fields outlive a record: a field that the new one lacks has been cleared.
      records.set(task.id, {
        conversationTitle: old?.conversationTitle ?? '',
        running: old?.running ?? false,
        ...task,
      });
    }
    for (const step of steps) merge(step, false);
  };
  for (const task of tasks) merge(task, true);
  return records;
}

/** A load lists every open task and those finished since `readSince`, so one of these that it lacks is gone, with its parts. */
export function afterLoad(held: ReadonlyMap<string, TaskRecord>, loaded: readonly IncomingTask[], readSince = 0) {
  const unread = [...held].filter(([, task]) => !isOpenTask(task) && !(readSince && finishedAt(task) >= readSince));
  const records = mergeTasks(new Map(unread), loaded);
  for (const [id, { parentId }] of unread)
    if (parentId && held.has(parentId) && !records.has(parentId)) records.delete(id);
  return records;
}
