import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { foldForMatch } from '../../../common/text/keywords.ts';
import type { Services } from '../../services.ts';
import { listNotes } from '../folder/list-notes.ts';
import { notePath, pathIn } from '../folder/memory-paths.ts';
import { pinnedFolder } from '../folder/scopes.ts';
import { isThoughtsPath } from '../thoughts.ts';
import { type NoteSource, saidBy } from '../words/said-by.ts';
import { wordJaccard } from '../words/text-similarity.ts';

const sameNoteJaccard = 0.6;

/** The notes that lie directly in a folder or in its pinned subfolder, without references and thoughts. */
export function folderNotes({ knowledge }: Services, folder: string): Promise<KnowledgeItem[]> {
  const places = [folder, pathIn(folder, pinnedFolder)];
  const isThere = ({ id, kind }: KnowledgeItem) =>
    kind !== 'reference' && places.includes(id.split(':').slice(0, -1).join('/')) && !isThoughtsPath(notePath(id));
  return listNotes(knowledge.memory, [folder], isThere, 500);
}

interface SameAs {
  title: string;
  text: string;
  source: NoteSource;
}

/**
 * The note that a new one replaces: that of the same title, else the one that says nearly the same. What the same person has
 * said comes first.
 */
export function sameNote(notes: readonly KnowledgeItem[], about: SameAs): KnowledgeItem | undefined {
  const isBySame = (note: KnowledgeItem) => saidBy(note.source) === saidBy(about.source);
  return sameAmong(notes.filter(isBySame), about) ?? sameAmong(notes, about);
}

function sameAmong(notes: readonly KnowledgeItem[], { title, text }: SameAs): KnowledgeItem | undefined {
  const folded = foldForMatch(title);
  const named = notes.find((note) => foldForMatch(note.title) === folded);
  if (named) return named;
  const [closest] = notes
    .map((note) => ({ note, share: wordJaccard(`${note.title} ${note.body}`, `${title} ${text}`) }))
    .sort((a, b) => b.share - a.share);
  return closest && closest.share >= sameNoteJaccard ? closest.note : undefined;
}
