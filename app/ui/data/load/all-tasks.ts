import type { Sent } from '../../../../common/methods/methods.ts';
import type { TaskView } from '../../../../common/records/task.ts';
import { closedStatuses, openStatuses } from '../../../../common/tasks/task-state.ts';
import { allOf } from './first-of.ts';
import { finishedAtOnce, type InitialData, listIfOffered, openAtOnce, todosAtOnce } from './load-initial-data.ts';

const idOf = ({ id }: TaskView) => id;

/** With those that the first lists had no room for. */
export async function allTasks({ open, todos, finished, readSince }: InitialData): Promise<TaskView[]> {
  const lists = await Promise.all([
    allOpen(open),
    allOf((part) => listIfOffered('todos.list', part), todosAtOnce, idOf, todos),
    readSince > 0 ? finishedTasks({ completedSince: readSince }, finished) : [],
  ]);
  return lists.flat();
}

/** The newest first. */
async function allOpen(first: TaskView[]): Promise<TaskView[]> {
  const all = [...first];
  for (let last = first; last.length === openAtOnce; all.push(...last)) last = await openBehind(last.at(-1));
  return all;
}

function openBehind(last: TaskView | undefined): Promise<TaskView[]> {
  const olderThan = last && { createdAt: last.createdAt, id: last.id };
  return listIfOffered('tasks.list', { status: openStatuses, newest: true, olderThan, limit: openAtOnce });
}

/** What has ended since a time. */
export function finishedTasks(
  filter: Pick<Sent<'tasks.list'>, 'completedSince' | 'completedBefore' | 'assigneeKind'>,
  first?: TaskView[],
): Promise<TaskView[]> {
  const whole = { ...filter, status: closedStatuses, includeSteps: true };
  return allOf((part) => listIfOffered('tasks.list', { ...whole, ...part }), finishedAtOnce, idOf, first);
}
