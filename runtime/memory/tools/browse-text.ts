import { dropUndefined } from '../../../common/columns.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { asLines, dotted, joined } from '../../../common/text/wording.ts';
import { utcDay } from '../../../common/time/time-texts.ts';
import { homeNoteReader, type NoteReader } from '../../models/home/home-notes.ts';
import type { Services } from '../../services.ts';
import { notePath } from '../../storage/memory-paths.ts';
import type { ColleagueView } from '../../visibility/colleague-turn.ts';
import { noteOpener } from '../colleagues/colleague-memory.ts';
import type { FilePart, FolderView } from '../folder/browse-folder.ts';
import type { NoteTimes } from '../folder/note-files.ts';
import { isThoughtsPath } from '../thoughts.ts';

/** A folder as the agent sees it: without the companions' thoughts, nor what was told at home when its words go further. */
export function browseMemory(
  services: Services,
  reader: NoteReader,
  folder?: string,
  part?: FilePart,
  times?: NoteTimes,
): FolderView {
  const view = services.knowledge.memoryBrowse(folder, part, times);
  const mayRead = homeNoteReader(services, reader);
  return {
    ...view,
    folders: view.folders.filter(({ path }) => mayRead(path)),
    files: view.files.filter(({ path }) => !isThoughtsPath(path) && mayRead(path)),
  };
}

/** What colleagues see of it. Names and descriptions of folders can tell as much as notes, so only those of open notes count. */
export async function openPart(
  services: Services,
  view: ColleagueView,
  { path, folders, files, more }: FolderView,
): Promise<FolderView> {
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
  { path, description, folders, files, more }: FolderView,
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
