import { join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { OldProfileNote } from '../../../common/records/old-profile-note.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { DataPaths } from '../../storage/data-paths.ts';

const noteFile = (paths: DataPaths) => join(paths.data, 'old-profile.json');

export function readOldProfileNote(paths: DataPaths): OldProfileNote | undefined {
  const note = readJsonFile(noteFile(paths));
  if (!isPlainObject(note)) return undefined;
  const { reason, path, at, schema, restoreOffered, restoreProblem } = note;
  if (typeof path !== 'string' || !path || typeof reason !== 'string' || typeof at !== 'number') return undefined;
  return dropUndefined<OldProfileNote>({
    reason,
    path,
    at,
    schema: typeof schema === 'number' ? schema : undefined,
    restoreOffered: restoreOffered === true || undefined,
    restoreProblem: (typeof restoreProblem === 'string' && restoreProblem) || undefined,
  });
}

export function markRestoreOffered(paths: DataPaths, note: OldProfileNote): void {
  const marked = { ...note, restoreOffered: true, restoreProblem: undefined };
  writeFileAtomic(noteFile(paths), `${JSON.stringify(marked, null, 2)}\n`);
}
