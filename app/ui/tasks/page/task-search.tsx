import { signal } from '@preact/signals';
import type { SearchState } from '../../frame/header/cells.ts';
import { useFoundTasks } from './find-tasks.ts';
import { TaskRow } from './rows/task-row.tsx';
import { TaskSection } from './task-section.tsx';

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
  const { tasks } = useFoundTasks(query);
  return (
    <TaskSection title="Found" count={tasks.length} empty="Nothing found.">
      {tasks.map(({ id }) => (
        <TaskRow key={id} id={id} />
      ))}
    </TaskSection>
  );
}
