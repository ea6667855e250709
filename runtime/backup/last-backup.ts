import { rmSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { dropUndefined } from '../../common/columns.ts';
import { asNumber, asObject, asText } from '../../common/json.ts';
import type { CompanyBackup, LastBackup } from '../../common/records/company-backup.ts';
import { answerWithin } from '../../common/time/answer-within.ts';
import { secondMs } from '../../common/time/durations.ts';
import { readJsonFile } from '../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import { manifestName } from './backup-manifest.ts';
import { companyBackups, readLacks } from './company-backups.ts';

/** A network disk that is away may never answer. */
const diskWaitMs = 2 * secondMs;

/**
 * Stands beside the company's own backups while the last one was made in a folder of the person's choice. No backup holds it, so
 * it outlasts a restore.
 */
const noteFile = (dataDir: string) => join(dataDir, 'backups', 'last-elsewhere.json');

/** `elsewhere`: the one just made, unless it lies in the company's own folder for them. */
export function noteLastBackup(dataDir: string, elsewhere?: CompanyBackup): void {
  if (elsewhere) writeFileAtomic(noteFile(dataDir), `${JSON.stringify(elsewhere, null, 2)}\n`);
  else rmSync(noteFile(dataDir), { force: true });
}

/** For whoever asks when the company was last backed up. */
export async function lastBackup(dataDir: string): Promise<LastBackup | undefined> {
  const { path, createdAt, lacks } = asObject(readJsonFile(noteFile(dataDir)));
  const [folder, at] = [asText(path), asNumber(createdAt)];
  if (!folder || at === undefined) return companyBackups(dataDir)[0];
  const isThere = await answerWithin(diskWaitMs, access(join(folder, manifestName))).then(
    () => true,
    () => false,
  );
  return dropUndefined<LastBackup>({
    path: folder,
    createdAt: at,
    lacks: readLacks(lacks),
    away: !isThere || undefined,
  });
}
