import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { foldForMatch } from '../../../common/text/keywords.ts';
import type { Services } from '../../services.ts';
import { notePath, pathIn } from '../../storage/memory-paths.ts';
import { listNotes } from '../folder/list-notes.ts';
import { pinnedFolder } from '../folder/scopes.ts';
import { isThoughtsPath } from '../thoughts.ts';
import { type NoteSource, saidBy } from '../words/said-by.ts';

/** The notes that lie directly in a folder or in its pinned subfolder, without references and thoughts. */
export function folderNotes({ knowledge }: Services, folder: string): Promise<KnowledgeItem[]> {
  const places = [folder, pathIn(folder, pinnedFolder)];
  const isThere = ({ id, kind }: KnowledgeItem) =>
    kind !== 'reference' && places.includes(id.split(':').slice(0, -1).join('/')) && !isThoughtsPath(notePath(id));
  return listNotes(knowledge.memory, [folder], isThere, 500);
}

/**
 * The note that a new one of this title goes on with. What the same person has said comes first. No likeness of words counts:
 * "Ida takes 5 ml of the syrup" and "Max takes 10 ml of the syrup" are two facts.
 */
export function noteOfTitle(
  notes: readonly KnowledgeItem[],
  { title, source }: { title: string; source: NoteSource },
): KnowledgeItem | undefined {
  const folded = foldForMatch(title);
  const titled = notes
    .filter((note) => foldForMatch(note.title) === folded)
    // Every agent goes by the pinned one.
    .sort((a, b) => Number(b.pinned) - Number(a.pinned));
  return titled.find((note) => saidBy(note.source) === saidBy(source)) ?? titled[0];
}
