import { presentTexts } from '../../../../common/text/present-texts.ts';
import { matchesQuery } from '../../../../common/text/search-text.ts';
import { useAnswerAtRest } from '../../controls/hooks/use-answer-at-rest.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { previewAroundMatch } from '../../conversation/chat-list/around-match.ts';
import { spaceList } from '../../data/lists.ts';
import { notePathIn } from '../../data/memory/note-files.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';
import { memoryPlace } from '../../settings/skills/memory/memory-place.ts';
import type { PaletteEntry } from './rank-entries.ts';

/** What agents remember, for whoever may open a note's file: there it is corrected and forgotten. */
export function useFoundNotes(query: string | undefined): { entries: PaletteEntry[]; waiting: boolean } {
  const mayOpen = canCall('knowledge.search') && canCall('files.readPath');
  const question = query && mayOpen ? { text: query.slice(0, 200), limit: 10 } : undefined;
  const { data, error } = useAnswerAtRest(question, (params) => rpc.call('knowledge.search', params));
  const spaces = spaceList.use(data?.some(({ scope }) => scope === 'space') ?? false);
  const entries = (data ?? []).map((note): PaletteEntry => {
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
  return { entries, waiting: question !== undefined && !data && !error };
}

async function openNote(id: string): Promise<void> {
  await runOrNotify(async () => {
    const { path } = await rpc.call('system.root');
    openFileTab({ path: notePathIn(path, id) });
  }, 'Could not open it');
}
