import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { hitPlace, hitSource, hitText } from '../../conversation/message-search/hit-texts.ts';
import { saysEnough, useMessageSearch } from '../../conversation/message-search/use-message-search.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openTask } from '../../tasks/open-task.ts';
import { useFoundTasks } from '../../tasks/page/find-tasks.ts';
import type { PaletteEntry } from './rank-entries.ts';
import { useFoundNotes } from './use-found-notes.ts';

const maxTasks = 10;

/** What is found in the words of tasks, notes of the memory and messages. */
export function useFoundContent(query: string): { entries: PaletteEntry[]; waiting: boolean } {
  const searched = saysEnough(query) ? query : undefined;
  const found = useFoundTasks(canCall('tasks.get') ? searched : undefined);
  const { data: hits = [], waiting } = useMessageSearch(canCall('chats.search') ? searched : undefined);
  const notes = useFoundNotes(searched);
  const tasks = found.tasks.slice(0, maxTasks).map(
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
  return { entries: [...tasks, ...notes.entries, ...messages], waiting: waiting || found.waiting || notes.waiting };
}
