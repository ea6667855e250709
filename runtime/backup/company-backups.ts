import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { CompanyBackup } from '../../common/records/repair-state.ts';
import { newestFirst } from '../../machine/files/order-of-making.ts';
import { oldestSchema } from '../storage/data-file/schema-version.ts';
import { type BackupManifest, readBackupManifest } from './backup-manifest.ts';

/** The complete backups in the company's own folder for them that this version can open, the newest first. */
export function companyBackups(dataDir: string): CompanyBackup[] {
  return backupsIn(dataDir).map(({ path, manifest: { createdAt } }) => ({ path, createdAt }));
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
