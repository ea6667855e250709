import { dropUndefined } from '../../../common/columns.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { MemoryFolder } from './memory-folder.ts';
import type { MemoryNote } from './note-file.ts';
import { type NoteTimes, sortEntries, withTimes } from './note-files.ts';

export interface FolderView {
  path: string;
  description?: string;
  folders: { path: string; description?: string }[];
  /** Newest first. */
  files: Omit<MemoryNote, 'text'>[];
  more?: true;
}

/** Which of a folder's files are read, each of which costs reading it. */
export interface FilePart {
  skip?: number;
  limit?: number;
}

export const mostFiles = 100;
const maxDescriptionChars = 160;

/** `mask` sees a description before its cut, which could leave half a secret. */
export function browseFolder(
  memory: MemoryFolder,
  folder: string,
  mask = (text: string) => text,
  { skip = 0, limit = mostFiles }: FilePart = {},
  times?: NoteTimes,
): FolderView {
  const { notes, folders } = sortEntries(folder, memory.entries(folder));
  const described = (path: string): FolderView['folders'][number] =>
    dropUndefined({ path, description: memory.description(path, mask) });
  const files = withTimes(memory, notes, times);
  return dropUndefined({
    ...described(folder),
    folders: folders.sort(compareText).map(described),
    files: files
      .slice(skip, skip + limit)
      .flatMap(({ rel }) => memory.read(rel) ?? [])
      .map(({ text: _, ...note }) =>
        dropUndefined({
          ...note,
          description: note.description && firstChars(mask(note.description), maxDescriptionChars),
        }),
      ),
    more: files.length > skip + limit || undefined,
  });
}
