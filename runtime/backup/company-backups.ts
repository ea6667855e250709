import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { dropUndefined } from '../../common/columns.ts';
import { asNumber, asObject } from '../../common/json.ts';
import type { BackupLacks, CompanyBackup } from '../../common/records/company-backup.ts';
import { newestFirst } from '../../machine/files/order-of-making.ts';
import { oldestSchema } from '../storage/data-file/schema-version.ts';
import { type BackupManifest, readBackupManifest } from './backup-manifest.ts';

/**
 * The complete backups in the company's own folder for them that this version can open, the newest first. The last one may
 * lie elsewhere: `lastBackup`.
 */
export function companyBackups(dataDir: string): CompanyBackup[] {
  return backupsIn(dataDir).map(({ path, manifest: { createdAt, lacks } }) =>
    dropUndefined<CompanyBackup>({ path, createdAt, lacks: readLacks(lacks) }),
  );
}

export function backupsIn(dataDir: string): { path: string; manifest: BackupManifest }[] {
  const folder = join(dataDir, 'backups');
  return (attempt(() => readdirSync(folder)) ?? [])
    .flatMap((name) => {
      const path = join(folder, name);
      const manifest = attempt(() => readBackupManifest(path));
      return manifest && manifest.schemaVersion >= oldestSchema ? [{ path, manifest }] : [];
    })
    .sort((a, b) => newestFirst(a.manifest, b.manifest));
}

/** Anybody may have changed the file. */
export function readLacks(value: unknown): BackupLacks | undefined {
  const { files, pcs } = asObject(value);
  const count = asNumber(files);
  return count === undefined ? undefined : { files: count, pcs: Array.isArray(pcs) ? pcs.map(String) : [] };
}
