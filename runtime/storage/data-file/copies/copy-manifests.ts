import type { DataCopy } from '../../../../common/records/repair-state.ts';
import { copyFiles, listPreUpgradeCopies } from '../../../../machine/companies/data-copies.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { currentSchema } from '../schema-version.ts';

export function writeCopyManifest(dataDir: string, copy: DataCopy): void {
  const text = JSON.stringify({ ...copy, targetSchema: currentSchema }, null, 2);
  writeFileAtomic(copyFiles(dataDir, copy.id).manifest, `${text}\n`);
}

export function markCopyMigrated(dataDir: string, appVersion: string, at: number): void {
  const copy = listPreUpgradeCopies(dataDir).find((listed) => listed.appVersion === appVersion);
  if (copy && copy.migratedAt === undefined) writeCopyManifest(dataDir, { ...copy, migratedAt: at });
}
