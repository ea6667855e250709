import { useState } from 'preact/hooks';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { hitPlace, hitSource, hitText } from '../../conversation/message-search/hit-texts.ts';
import { saysEnough, useMessageSearch } from '../../conversation/message-search/use-message-search.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openTask } from '../../tasks/open-task.ts';
import { useFoundTasks } from '../../tasks/page/find-tasks.ts';
import { type FoundEntries, foundAtOnce, withMore } from './found-entries.ts';
import type { PaletteEntry } from './rank-entries.ts';
import { useFoundNotes } from './use-found-notes.ts';

/** What is found in the words of tasks, notes of the memory and messages. */
export function useFoundContent(query: string): FoundEntries {
  const searched = saysEnough(query) ? query : undefined;
  const found = useFoundTasks(canCall('tasks.get') ? searched : undefined);
  const { items: hits = [], waiting, showMore } = useMessageSearch(canCall('chats.search') ? searched : undefined);
  const notes = useFoundNotes(searched);
  const [wish, setWish] = useState({ query, count: foundAtOnce });
  const count = wish.query === query ? wish.count : foundAtOnce;
  function showMoreTasks(): void {
    setWish({ query, count: count + foundAtOnce });
    if (found.tasks.length < count + foundAtOnce) void found.showMore?.();
  }
  const hasMoreTasks = found.tasks.length > count || found.showMore !== undefined;
  const tasks = found.tasks.slice(0, count).map(
    (task): PaletteEntry => ({
      id: `t:${task.id}`,
      group: 'Tasks',
      label: task.title,
      hint: isOpenTask(task) ? undefined : task.status === 'done' ? 'Done' : 'Dropped',
      icon: 'check-circle',
      run: () => openTask(task.id),
    }),
  );
  const messages = hits.map(
    (hit): PaletteEntry => ({
      id: `m:${hit.message.id}`,
      group: 'Messages',
      label: hitText(hit, query),
      hint: hitSource(hit, hitPlace(hit)),
      icon: 'chat-text',
      run: () => showMessage(hit.message.conversationId, hit.message.id),
    }),
  );
  const entries = [
    ...withMore(tasks, hasMoreTasks ? showMoreTasks : undefined),
    ...notes.entries,
    ...withMore(messages, showMore),
  ];
  return { entries, waiting: waiting || found.waiting || notes.waiting };
}
