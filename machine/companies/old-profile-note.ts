import { join } from 'node:path';
import { eachField } from '../../common/columns.ts';
import { isPlainObject } from '../../common/json.ts';
import type { OldProfileNote } from '../../common/records/old-profile-note.ts';
import { readJsonFile } from '../files/read-json-file.ts';
import { writeFileAtomic } from '../files/write-file-atomic.ts';

const noteFile = (dataDir: string) => join(dataDir, 'old-profile.json');

export function readOldProfileNote(dataDir: string): OldProfileNote | undefined {
  const note = readJsonFile(noteFile(dataDir));
  if (!isPlainObject(note)) return undefined;
  const { reason, path, at, schema, restoreOffered, restoreProblem } = note;
  if (typeof path !== 'string' || !path || typeof reason !== 'string' || typeof at !== 'number') return undefined;
  return eachField<OldProfileNote>({
    reason,
    path,
    at,
    schema: typeof schema === 'number' ? schema : undefined,
    restoreOffered: restoreOffered === true || undefined,
    restoreProblem: (typeof restoreProblem === 'string' && restoreProblem) || undefined,
  });
}

export function writeOldProfileNote(dataDir: string, note: OldProfileNote): void {
  writeFileAtomic(noteFile(dataDir), `${JSON.stringify(note, null, 2)}\n`);
}

export function markRestoreOffered(dataDir: string, note: OldProfileNote): void {
  writeOldProfileNote(dataDir, { ...note, restoreOffered: true, restoreProblem: undefined });
}
