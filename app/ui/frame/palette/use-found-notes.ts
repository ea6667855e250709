import type { Part } from '../../../../common/list-part.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { matchesQuery } from '../../../../common/text/search-text.ts';
import { useListAtRest } from '../../controls/hooks/use-list-at-rest.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { previewAroundMatch } from '../../conversation/chat-list/around-match.ts';
import { spaceList } from '../../data/lists.ts';
import { notePathIn } from '../../data/memory/note-files.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';
import { memoryPlace } from '../../settings/skills/memory/memory-groups.ts';
import { type FoundEntries, foundAtOnce, withMore } from './found-entries.ts';
import type { PaletteEntry } from './rank-entries.ts';

/** What agents remember, for whoever may open a note's file: there it is corrected and forgotten. */
export function useFoundNotes(query: string | undefined): FoundEntries {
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
  return { entries: withMore(entries, showMore), waiting: text !== undefined && !items && !error };
}

async function openNote(id: string): Promise<void> {
  await runOrNotify(async () => {
    const { path } = await rpc.call('system.root');
    openFileTab({ path: notePathIn(path, id) });
  }, 'Could not open it');
}
