import type { Task } from '../records/task.ts';

type Rank = (task: Task) => number;

/** What may put one task before another. `task-filter.ts` says the same to the database. */
const ranks = {
  waits: ({ status }) => Number(status === 'waiting'),
  time: ({ at }) => at ?? Number.MAX_VALUE,
  priority: ({ priority }) => -priority,
  place: ({ sort }) => sort,
  age: ({ createdAt }) => createdAt,
} satisfies Record<string, Rank>;
export type TaskRank = keyof typeof ranks;

type Order = readonly TaskRank[];
/** As people have their to-dos. */
export const todoOrder: Order = ['waits', 'time', 'priority', 'age'];
/** As agents have their work: the most pressing first. */
export const workOrder: Order = ['priority', 'time', 'place', 'age'];

export function ranksOf(task: Task, order: Order): number[] {
  return order.map((name) => ranks[name](task));
}

export function sortTasks<Sorted extends Task>(tasks: readonly Sorted[], order: Order): Sorted[] {
  const compare = (a: Task, b: Task) => order.reduce((sum, name) => sum || ranks[name](a) - ranks[name](b), 0);
  return tasks.toSorted(compare);
}
