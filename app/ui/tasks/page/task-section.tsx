import type { ComponentChildren } from 'preact';
import { ListHeading } from '../../controls/layout/list-row.tsx';
import { loadError, storeLoaded } from '../../data/load/store-state.ts';
import { allTasksRead } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';

interface TaskSectionProps {
  title: string;
  count: number;
  /** More are not read yet. */
  goesOn?: boolean;
  /** Without it, an empty section is not shown. */
  empty?: string;
  extra?: ComponentChildren;
  children: ComponentChildren;
}

export function TaskSection({ title, count, goesOn, empty, extra, children }: TaskSectionProps) {
  if (count === 0 && !empty) return null;
  return (
    <section aria-label={title}>
      <ListHeading>
        {title} {allTasksRead.value && count > 0 && <span class="count">{goesOn ? `${count}+` : count}</span>}
        {extra}
      </ListHeading>
      {children}
      {count === 0 && <p class="nothing">{loadingNotice() ?? empty}</p>}
    </section>
  );
}

/** What stands in the place of "nothing" while the page cannot know. */
export function loadingNotice(): string | undefined {
  if (storeLoaded.value) return undefined;
  return loadError.value && rpc.isOpen ? 'The tasks could not be loaded.' : 'Loading…';
}
