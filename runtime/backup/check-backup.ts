import { readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText, throwBadRequest } from '../../common/errors.ts';
import { currentSchema, oldestSchema } from '../storage/data-file/schema-version.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { type BackupManifest, newerBackup, readBackupManifest } from './backup-manifest.ts';
import { refuseLosses } from './contents.ts';
import { eachInTree } from './copy/each-in-tree.ts';
import { innerLinkText } from './copy/link-text.ts';
import { checkDatabase } from './database-program.ts';
import { backupEntries, placeOf } from './places.ts';

/** Refuses a backup that could not become this company, before anything is changed for it. */
export async function checkBackup(paths: DataPaths, folder: string): Promise<BackupManifest> {
  const manifest = readBackupManifest(folder);
  for (const entry of backupEntries(folder)) {
    await eachInTree(join(folder, entry), async ({ path, kind }) => {
      if (kind.isSymbolicLink()) innerLink(paths, entry, path, await readlink(join(folder, entry, path)));
    });
  }
  if (manifest.files !== undefined) await refuseLosses(folder);
  refuseSchema(await schemaOf(paths, folder));
  return manifest;
}

/** The text of a backup's link, which the restored company may follow. */
export function innerLink(paths: DataPaths, entry: string, path: string, target: string): string {
  const place = placeOf(paths, entry);
  const text = innerLinkText(place.root, join(place.path, path), target);
  if (text !== undefined) return text;
  const link = join(entry, path);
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
