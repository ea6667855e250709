import { signal } from '@preact/signals';
import type { SearchState } from '../../frame/header/cells.ts';
import { SomeRows } from '../some-rows.tsx';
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
  const { tasks, waiting, error, showMore } = useFoundTasks(query);
  const ids = tasks.map(({ id }) => id);
  const empty = error ?? (waiting ? 'Searching…' : 'Nothing found.');
  return (
    <TaskSection title="Found" count={tasks.length} goesOn={showMore !== undefined} empty={empty}>
      <SomeRows key={query} ids={ids} Row={TaskRow} atOnce={60} readMore={showMore} />
      {error && tasks.length > 0 && <p class="nothing">{error}</p>}
    </TaskSection>
  );
}
