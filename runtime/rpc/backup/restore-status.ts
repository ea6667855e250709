import { isAbsolute, join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { asNumber, asObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { RestoreStatus } from '../../../common/methods/system.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { companyBackups } from '../../backup/company-backups.ts';
import { lastBackup } from '../../backup/last-backup.ts';
import { keptCopies, keptCopy, measuredCopies } from '../../backup/restore/kept-copy.ts';

/** The restore that waits for the next start, and how the last one ended. */
export async function restoreStatus(
  dataDir: string,
  canRestart: boolean,
): Promise<Omit<RestoreStatus, 'others' | 'colleaguesFollow'>> {
  const marker = await readRecord(join(dataDir, 'restore-from.json'));
  const result = await readRecord(join(dataDir, 'restore-result.json'));
  return dropUndefined({
    staged: stagedRestore(marker),
    last: lastRestore(result),
    kept: keptCopy(dataDir),
    replaced: await measuredCopies(keptCopies(dataDir)),
    backups: companyBackups(dataDir),
    lastBackup: await lastBackup(dataDir),
    canRestart,
  });
}

function stagedRestore({ format, version, path, stagedAt, whole }: JsonObject): RestoreStatus['staged'] {
  if (format !== 'ostrel-restore' || version !== 1 || typeof path !== 'string' || !isAbsolute(path)) return undefined;
  const isWhole = whole === true || undefined;
  return dropUndefined({ path, stagedAt: typeof stagedAt === 'number' ? stagedAt : 0, whole: isWhole });
}

function lastRestore({ ok, at, from, backupAt, missingFiles, whole, error }: JsonObject): RestoreStatus['last'] {
  if (typeof at !== 'number') return undefined;
  const about = { ok: ok === true, at, from: String(from ?? ''), backupAt, error };
  const isWhole = whole === true || undefined;
  return dropUndefined({ ...about, missingFiles: asNumber(missingFiles), whole: isWhole });
}

async function readRecord(file: string): Promise<JsonObject> {
  const value = tryParseJson(await readFile(file, 'utf8').catch(() => ''));
  return asObject(value);
}
