import { brief } from '../../../common/text/cut-text.ts';
import { asLines, dotted, joined } from '../../org/agent-texts/wording.ts';
import type { Services } from '../../services.ts';
import type { FolderView } from '../folder/browse-folder.ts';
import { utcDay } from '../search/time-texts.ts';
import { isThoughtsPath } from '../thoughts.ts';

/** A folder as agents see it: without the companions' thoughts. */
export function browseMemory({ knowledge }: Services, folder?: string, maxFiles?: number): FolderView {
  const view = knowledge.memoryBrowse(folder, maxFiles);
  return { ...view, files: view.files.filter(({ path }) => !isThoughtsPath(path)) };
}

export function browseText({ path, description, folders, files, more }: FolderView): string {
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
    more && '… and older files.',
    folders.length + files.length === 0 && 'Empty.',
  ]);
}
