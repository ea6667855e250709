import { signal } from '@preact/signals';
import { useAnswerAtRest } from '../../controls/hooks/use-answer-at-rest.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { isOpenTask } from '../../data/tasks/task-records.ts';
import { putTasks, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import type { SearchState } from '../../frame/header/cells.ts';
import { TaskRow } from './rows/task-row.tsx';
import { TaskSection } from './task-section.tsx';

const maxFound = 60;

export const taskSearch = signal({ open: false, query: '' });

export function taskSearchBox(): SearchState {
  return {
    ...taskSearch.value,
    label: 'Search tasks',
    placeholder: 'Search quests and to-dos',
    onQuery: (query) => (taskSearch.value = { open: true, query }),
    onOpenChange: (open) => (taskSearch.value = { open, query: '' }),
  };
}

export function TaskSearchResults({ query }: { query: string }) {
  const { data = [] } = useAnswerAtRest(canCall('tasks.list') ? query : undefined, searchRuntime);
  const ids = findTasks(taskRecords.list.value, new Set(data), query).map(({ id }) => id);
  return (
    <TaskSection title="Found" count={ids.length} empty="Nothing found.">
      {ids.map((id) => (
        <TaskRow key={id} id={id} />
      ))}
    </TaskSection>
  );
}

async function searchRuntime(query: string): Promise<string[]> {
  const tasks = await rpc.call('tasks.list', { search: query.slice(0, 200), includeSteps: true, limit: 40 });
  putTasks(tasks);
  return tasks.map(({ id }) => id);
}

function findTasks(tasks: readonly TaskRecord[], foundIds: ReadonlySet<string>, query: string): TaskRecord[] {
  const words = query.toLowerCase().split(/\s+/);
  const matches = (text: string) => words.every((word) => text.includes(word));
  return tasks
    .filter(({ id, title, notes }) => foundIds.has(id) || matches(`${title} ${notes}`.toLowerCase()))
    .sort((a, b) => Number(isOpenTask(b)) - Number(isOpenTask(a)) || b.updatedAt - a.updatedAt)
    .slice(0, maxFound);
}
