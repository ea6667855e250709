import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { holdsWords } from '../../../../common/text/holds-words.ts';
import { useAnswerAtRest } from '../../controls/hooks/use-answer-at-rest.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { putTasks, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

const maxFound = 60;

/** The tasks with every word of the query: those on this page at once, all others once the runtime has answered. */
export function useFoundTasks(query: string | undefined): { tasks: TaskRecord[]; waiting: boolean } {
  const question = query && canCall('tasks.list') ? query : undefined;
  const { data, error } = useAnswerAtRest(question, searchRuntime);
  const tasks = query ? findTasks(taskRecords.list.value, new Set(data), query) : [];
  return { tasks, waiting: question !== undefined && !data && !error };
}

async function searchRuntime(query: string): Promise<string[]> {
  const tasks = await rpc.call('tasks.list', { search: query.slice(0, 200), includeSteps: true, limit: 40 });
  putTasks(tasks);
  return tasks.map(({ id }) => id);
}

function findTasks(tasks: readonly TaskRecord[], foundIds: ReadonlySet<string>, query: string): TaskRecord[] {
  return tasks
    .filter(({ id, title, notes }) => foundIds.has(id) || holdsWords(query, title, notes))
    .sort((a, b) => Number(isOpenTask(b)) - Number(isOpenTask(a)) || b.updatedAt - a.updatedAt)
    .slice(0, maxFound);
}
