import type { Part } from '../../../../common/list-part.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { holdsWords } from '../../../../common/text/holds-words.ts';
import { useListAtRest } from '../../controls/hooks/use-list-at-rest.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { putTasks, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

const askedAtOnce = 40;

interface FoundTasks {
  tasks: TaskRecord[];
  waiting: boolean;
  error?: string;
  /** There while the runtime knows of more. */
  showMore?(): Promise<void>;
}

/** The tasks with every word of the query: those on this page at once, all others once the runtime has answered. */
export function useFoundTasks(query: string | undefined): FoundTasks {
  const question = query && canCall('tasks.list') ? query : undefined;
  const { items, error, showMore } = useListAtRest(question, askedAtOnce, searchRuntime, (id) => id);
  const tasks = query ? findTasks(taskRecords.list.value, new Set(items), query) : [];
  return { tasks, waiting: question !== undefined && !items && !error, error, showMore };
}

async function searchRuntime(query: string, part: Part): Promise<string[]> {
  const tasks = await rpc.call('tasks.list', { search: query.slice(0, 200), includeSteps: true, ...part });
  putTasks(tasks);
  return tasks.map(({ id }) => id);
}

function findTasks(tasks: readonly TaskRecord[], foundIds: ReadonlySet<string>, query: string): TaskRecord[] {
  return tasks
    .filter(({ id, title, notes }) => foundIds.has(id) || holdsWords(query, title, notes))
    .sort((a, b) => Number(isOpenTask(b)) - Number(isOpenTask(a)) || b.updatedAt - a.updatedAt);
}
