import { readdirSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText, throwBadRequest } from '../../common/errors.ts';
import { currentSchema, oldestSchema } from '../storage/data-file/schema-version.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { newerBackup, readBackupManifest } from './backup-manifest.ts';
import { checkContents, type ListedLinks } from './contents.ts';
import { eachInTree } from './copy/each-in-tree.ts';
import { innerLinkText } from './copy/link-text.ts';
import { checkDatabase } from './database-program.ts';
import { backupEntries, placeOfEntry } from './places.ts';

interface CheckedBackup {
  createdAt: number;
  links: ListedLinks;
}

/** Refuses a backup that could not become this company, before anything is changed for it. */
export async function checkBackup(paths: DataPaths, folder: string): Promise<CheckedBackup> {
  const { createdAt, files } = readBackupManifest(folder);
  for (const entry of readdirSync(folder, { withFileTypes: true })) if (entry.isSymbolicLink()) refuseLink(entry.name);
  for (const entry of backupEntries(folder)) {
    await eachInTree(join(folder, entry), async ({ path, kind }) => {
      if (kind.isSymbolicLink()) innerLink(paths, entry, path, await readlink(join(folder, entry, path)));
    });
  }
  // An older backup does not list its contents.
  const links = files === undefined ? {} : await checkContents(folder);
  refuseSchema(await schemaOf(paths, folder));
  return { createdAt, links };
}

/** The text of a backup's link, which the restored company may follow. No whole entry is ever a link. */
export function innerLink(paths: DataPaths, entry: string, path: string, target: string): string {
  const place = placeOfEntry(paths, entry);
  const text = path ? innerLinkText(place.root, join(place.path, path), target) : undefined;
  return text ?? refuseLink(join(entry, path));
}

function refuseLink(link: string): never {
  return throwBadRequest(
    `This backup holds a link that leads out of it: ${link}. Delete the link there, then try again.`,
  );
}

function schemaOf(paths: DataPaths, folder: string): Promise<number> {
  return checkDatabase(paths, join(folder, 'ostrel.db')).catch((error: unknown) =>
    throwBadRequest(`This backup is damaged: its database cannot be read (${errorText(error)}).`),
  );
}

function refuseSchema(schema: number): void {
  if (schema > currentSchema) throwBadRequest(newerBackup);
  if (schema === 0) throwBadRequest('The backup has no database of a company.');
  if (schema < oldestSchema) throwBadRequest('This backup comes from a Tamsel that is too old for this version.');
}
