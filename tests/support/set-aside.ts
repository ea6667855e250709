import { join } from 'node:path';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { databaseAt } from './database-at.ts';
import { writeFiles } from './folder-files.ts';
import { tempFolder } from './temp-folder.ts';
import { testCompany } from './test-company.ts';

/** A company with an old data folder beside its own, and the note that the desktop app leaves. */
export async function companyWithOldFolder() {
  const company = await testCompany();
  const { data } = company.s.paths;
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
