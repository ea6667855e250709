import { useState } from 'preact/hooks';
import type { Part } from '../../../../common/list-part.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { matchesQuery } from '../../../../common/text/search-text.ts';
import { useListAtRest } from '../../controls/hooks/use-list-at-rest.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { shortTime } from '../../controls/time-texts.ts';
import { previewAroundMatch } from '../../conversation/chat-list/around-match.ts';
import { hitPlace, hitSource, hitText } from '../../conversation/message-search/hit-texts.ts';
import { saysEnough, useMessageSearch } from '../../conversation/message-search/use-message-search.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { spaceList } from '../../data/lists.ts';
import { notePathIn } from '../../data/memory/note-files.ts';
import { taskNames } from '../../data/namesakes.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';
import { memoryPlace } from '../../settings/skills/memory/memory-groups.ts';
import { openTask } from '../../tasks/open-task.ts';
import { useFoundTasks } from '../../tasks/page/find-tasks.ts';
import { type FoundEntries, foundAtOnce, withMore } from './found-entries.ts';
import type { PaletteEntry } from './rank-entries.ts';

/** What is found in the words of tasks, notes of the memory and messages. */
export function useFoundContent(query: string): FoundEntries {
  const searched = saysEnough(query) ? query : undefined;
  const found = useFoundTasks(canCall('tasks.get') ? searched : undefined);
  const said = useMessageSearch(canCall('chats.search') ? searched : undefined);
  const notes = useFoundNotes(searched);
  const [wish, setWish] = useState({ query, count: foundAtOnce });
  const count = wish.query === query ? wish.count : foundAtOnce;
  function showMoreTasks(): void {
    setWish({ query, count: count + foundAtOnce });
    if (found.tasks.length < count + foundAtOnce) void found.showMore?.();
  }
  const hasMoreTasks = found.tasks.length > count || found.showMore !== undefined;
  const names = taskNames(found.tasks.filter(isOpenTask));
  const tasks = found.tasks.slice(0, count).map(
    (task): PaletteEntry => ({
      id: `t:${task.id}`,
      group: 'Tasks',
      label: names.get(task.id) ?? task.title,
      hint: isOpenTask(task) ? undefined : endOf(task),
      icon: 'check-circle',
      run: () => openTask(task.id),
    }),
  );
  const messages = (said.items ?? []).map(
    (hit): PaletteEntry => ({
      id: `m:${hit.message.id}`,
      group: 'Messages',
      label: hitText(hit, query),
      hint: `${hitSource(hit, hitPlace(hit))} · ${shortTime(hit.message.createdAt)}`,
      icon: 'chat-text',
      run: () => showMessage(hit.message.conversationId, hit.message.id),
    }),
  );
  const entries = [
    ...withMore(tasks, hasMoreTasks ? showMoreTasks : undefined),
    ...notes.entries,
    ...withMore(messages, said.showMore),
  ];
  const waiting = said.waiting || found.waiting || notes.waiting;
  return { entries, waiting, error: said.error ?? found.error ?? notes.error };
}

/** Over the years many are called alike. */
function endOf({ status, completedAt, updatedAt }: Task): string {
  return `${status === 'done' ? 'Done' : 'Dropped'} · ${shortTime(completedAt ?? updatedAt)}`;
}

/** What agents remember, for whoever may open a note's file: there it is corrected and forgotten. */
function useFoundNotes(query: string | undefined): FoundEntries {
  const mayOpen = canCall('knowledge.search') && canCall('files.readPath');
  const text = query && mayOpen ? query.slice(0, 200) : undefined;
  const search = (asked: string, part: Part) => rpc.call('knowledge.search', { text: asked, ...part });
  const { items, error, showMore } = useListAtRest(text, foundAtOnce, search, ({ id }) => id);
  const spaces = spaceList.use(items?.some(({ scope }) => scope === 'space') ?? false);
  const entries = (items ?? []).map((note): PaletteEntry => {
    const { id, title, snippet } = note;
    const isTitle = matchesQuery(title, query ?? '');
    return {
      id: `n:${id}`,
      group: 'Memory',
      label: isTitle ? title : previewAroundMatch(snippet, query ?? ''),
      hint: presentTexts([!isTitle && title, memoryPlace(note, spaces)]).join(' · '),
      icon: 'brain',
      run: () => openNote(id),
    };
  });
  return { entries: withMore(entries, showMore), waiting: text !== undefined && !items && !error, error };
}

async function openNote(id: string): Promise<void> {
  await runOrNotify(async () => {
    const { path } = await rpc.call('system.root');
    openFileTab({ path: notePathIn(path, id) });
  }, 'Could not open it');
}
