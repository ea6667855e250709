import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { compareText } from '../../../../common/text/compare-text.ts';

/** Steps are records of their own. */
type TaskRecord = Omit<TaskView, 'steps' | 'progress'>;
export type TaskRecords = ReadonlyMap<string, TaskRecord>;
export type IncomingTask = Task & Partial<TaskView>;

/** By revision, so that a late answer never overwrites a newer record. */
export function mergeTasks(held: TaskRecords, tasks: readonly IncomingTask[]): TaskRecords {
  const records = new Map(held);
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

/** A load lists every open task, so an open one that it lacks is gone; closed ones stay. */
export function afterLoad(held: TaskRecords, loaded: readonly IncomingTask[]): TaskRecords {
  const closed = [...held].filter(([, { status }]) => isClosedStatus(status));
  return mergeTasks(new Map(closed), loaded);
}

export function withSteps(records: TaskRecords): ReadonlyMap<string, TaskView> {
  const ordered = [...records.values()].sort(
    (a, b) => a.sort - b.sort || a.createdAt - b.createdAt || compareText(a.id, b.id),
  );
  const views = new Map<string, TaskView>(
    ordered.map((task) => [task.id, { ...task, steps: [], progress: { done: 0, total: 0 } }]),
  );
  for (const step of ordered) {
    const parent = views.get(step.parentId ?? '');
    if (!parent) continue;
    parent.progress.total = parent.steps.push(step);
    if (step.status === 'done') parent.progress.done++;
  }
  return views;
}
