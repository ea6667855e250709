import { lstatSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import { asNumber, isPlainObject } from '../../common/json.ts';
import type { BackupLacks } from '../../common/records/company-backup.ts';
import type { Made } from '../../machine/files/order-of-making.ts';
import { readJsonFile } from '../../machine/files/read-json-file.ts';
import { currentSchema } from '../storage/data-file/schema-version.ts';

/** What makes a folder a complete backup. */
export interface BackupManifest extends Made {
  format: 'ostrel-backup';
  version: number;
  schemaVersion: number;
  /** How many files stand in its list of contents, which an older backup does not have. */
  files?: number;
  lacks?: BackupLacks;
}

export const manifestName = 'manifest.json';
export const newerBackup = 'This backup comes from a newer version of Tamsel. Update first, then restore it.';

/** The path leads to a backup's folder or to its manifest. */
export function backupFolderOf(path: string): string {
  return basename(path) === manifestName ? dirname(resolve(path)) : resolve(path);
}

export function readBackupManifest(folder: string): BackupManifest {
  const manifest = readJsonFile(join(folder, manifestName));
  if (manifest === undefined) {
    throwBadRequest('This is not a complete Tamsel backup (manifest.json is missing or unreadable).');
  }
  if (!isPlainObject(manifest) || manifest.format !== 'ostrel-backup' || asNumber(manifest.createdAt) === undefined) {
    throwBadRequest('This is not a Tamsel backup.');
  }
  const database = lstatSync(join(folder, 'ostrel.db'), { throwIfNoEntry: false });
  if (!database?.isFile()) throwBadRequest('The backup has no database.');
  if (Number(manifest.schemaVersion) > currentSchema) throw new OstrelError('bad_request', newerBackup);
  return manifest as unknown as BackupManifest;
}
