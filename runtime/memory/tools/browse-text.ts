import { dropUndefined } from '../../../common/columns.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { asLines, dotted, joined } from '../../../common/text/wording.ts';
import { utcDay } from '../../../common/time/time-texts.ts';
import { type AgentInTurn, homeNoteReader } from '../../models/home/home-notes.ts';
import type { Services } from '../../services.ts';
import { notePath } from '../../storage/memory-paths.ts';
import type { ColleagueView } from '../../visibility/colleague-turn.ts';
import { noteOpener } from '../colleagues/colleague-memory.ts';
import type { FilePart, FolderView } from '../folder/browse-folder.ts';
import type { MemoryNote } from '../folder/note-file.ts';
import type { NoteTimes } from '../folder/note-files.ts';
import { noteItem } from '../folder/note-item.ts';
import { isThoughtsPath } from '../thoughts.ts';
import { noteFacts } from '../words/note-facts.ts';

interface BrowsedFile extends Pick<MemoryNote, 'path' | 'title' | 'description' | 'kind' | 'updated'> {
  /** What an agent is told beside it. */
  source?: string;
}

export type BrowsedFolder = Omit<FolderView, 'files'> & { files: BrowsedFile[] };

/** A folder as the agent sees it: without the companions' thoughts, nor what was told at home when its words go further. */
export function browseMemory(
  services: Services,
  reader: AgentInTurn,
  folder?: string,
  part?: FilePart,
  times?: NoteTimes,
): BrowsedFolder {
  const view = services.knowledge.memoryBrowse(folder, part, times);
  const mayRead = homeNoteReader(services, reader);
  const factsOf = noteFacts(services, { runId: reader.runId });
  return {
    ...view,
    folders: view.folders.filter(({ path }) => mayRead(path)),
    files: view.files
      .filter(({ path }) => !isThoughtsPath(path) && mayRead(path))
      .map((note) => {
        const { path, title, description, kind, updated } = note;
        const source = dotted(factsOf(noteItem({ ...note, text: '' }))) || undefined;
        return dropUndefined({ path, title, description, kind, updated, source });
      }),
  };
}

/** What colleagues see of it. Names and descriptions of folders can tell as much as notes, so only those of open notes count. */
export async function openPart(
  services: Services,
  view: ColleagueView,
  { path, folders, files, more }: BrowsedFolder,
): Promise<BrowsedFolder> {
  const notes = (await services.knowledge.newest()).filter(noteOpener(services, view)).map(({ id }) => notePath(id));
  const holdsSome = (folder: string) => notes.some((note) => note.startsWith(`${folder}/`));
  return dropUndefined({
    path,
    folders: folders.flatMap((folder) => (holdsSome(folder.path) ? { path: folder.path } : [])),
    files: files.filter((file) => notes.includes(file.path)),
    more,
  });
}

/** `rest` says how older files are read. */
export function browseText(
  { path, description, folders, files, more }: BrowsedFolder,
  rest = '… and older files.',
): string {
  return asLines([
    joined('/', ['memory', path]),
    description,
    ...folders.map((folder) =>
      joined(' – ', [`${folder.path}/`, folder.description && brief(folder.description, 160)]),
    ),
    ...files.map((file) => {
      const head = joined(' ', [
        file.title,
        file.kind && `[${file.kind}]`,
        `(${dotted([utcDay(file.updated), file.source])})`,
      ]);
      return joined(' – ', [file.path, head, file.description]);
    }),
    more && rest,
    folders.length + files.length === 0 && 'Empty.',
  ]);
}
