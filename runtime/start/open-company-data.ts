import { statSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import { errorText } from '../../common/errors.ts';
import type { Clock } from '../../common/time/clock.ts';
import { removeCutOffWrites } from '../../machine/files/write-file-atomic.ts';
import { guarded } from '../../machine/log/log.ts';
import { followMovedData, movePlace } from '../backup/restore/moved-data.ts';
import { DeviceIdentity } from '../devices/device-identity.ts';
import { machineId } from '../outside/machine-id.ts';
import { migrateLegacySecurity } from '../security/legacy/migrate-legacy-security.ts';
import { markDamaged } from '../storage/data-file/damage.ts';
import { openDataFile, restoreOffered } from '../storage/data-file/open-data-file.ts';
import { needsPacking, packDataFile, removeCutOffPacking } from '../storage/data-file/space/pack-data-file.ts';
import { UpgradeError } from '../storage/data-file/upgrade-error.ts';
import { databaseFile } from '../storage/data-paths.ts';
import type { Database } from '../storage/database.ts';
import { startLogThread } from '../storage/log-thread/log-thread.ts';
import { markSharedChanges } from '../sync/records/mark-shared-changes.ts';
import type { BuildOptions } from './build-services.ts';

/** The data file and this PC's identity in it, which every service needs first. A failure leaves nothing open. */
export async function openCompanyData(
  { host, outside, paths, version, log }: Pick<BuildOptions, 'host' | 'outside' | 'paths' | 'version' | 'log'>,
  clock: Clock,
): Promise<{ db: Database; identity: DeviceIdentity }> {
  attempt(() => removeCutOffWrites(paths.data));
  const file = databaseFile(paths);
  const usedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  // After one that was cut off the company opens first: whatever ended that start could end this one too.
  const isLoose = !removeCutOffPacking(file) && needsPacking(file);
  // Awaited, since the upgrade blocks the process and the request might otherwise leave only after it.
  if (isLoose || restoreOffered(file)) await host.extendBoot?.('restore').catch(() => {});
  if (isLoose) guarded(log, 'data file not packed', () => packDataFile(file, movePlace));
  const machine = await machineId(outside.env);
  const settleIn = (db: Database) => {
    const found = followMovedData(db, { file, machine, usedAt, now: clock.now() });
    if (found !== 'here') log.warn('the data file was put here by others', { found });
  };
  const now = () => clock.now();
  const markChanges = markSharedChanges;
  const db = openDataFile({ file, dataDir: paths.data, version, now, log, settleIn, markChanges });
  db.onDamage = (error) => {
    // Whatever meets it next would write the same.
    db.onDamage = undefined;
    log.error('the data file is damaged', { error: errorText(error) });
    markDamaged(paths.data);
  };
  startLogThread(db, new URL('log-worker.js', import.meta.url));
  try {
    moveLegacySecurity(paths, log);
    return { db, identity: await DeviceIdentity.load({ db, host, clock, log }) };
  } catch (error) {
    db.close();
    throw error;
  }
}

function moveLegacySecurity(paths: BuildOptions['paths'], log: BuildOptions['log']): void {
  try {
    migrateLegacySecurity(paths, log);
  } catch (cause) {
    const message =
      'The old security settings could not be moved. Check that the data folder is writable and try again.';
    throw new UpgradeError('migration_failed', message, { cause });
  }
}
