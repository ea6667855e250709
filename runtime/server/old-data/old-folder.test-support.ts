import { join } from 'node:path';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { databaseFile } from '../../storage/data-paths.ts';

/** A company with an old data folder beside its own, and the note that the desktop app leaves. */
export async function companyWithOldFolder() {
  const company = await testCompany();
  const { data } = company.services.paths;
  const old = tempFolder();
  const leaveNote = (more: object) =>
    writeFiles(data, { 'old-profile.json': JSON.stringify({ reason: 'start_fresh', path: old, at: 1, ...more }) });
  leaveNote({});
  return {
    ...company,
    old,
    leaveNote,
    oldDatabase: (schema?: number) => databaseAt(schema, databaseFile({ data: old })),
    here: (name: string) => join(data, name),
  };
}
