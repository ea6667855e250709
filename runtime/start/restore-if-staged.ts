import type { HostAdapter } from '../../common/desktop/host-adapter.ts';
import { errorText } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Log } from '../../machine/log/log.ts';
import { applyStagedRestore, HalfRestored } from '../backup/restore/apply-staged-restore.ts';
import { hasStagedRestore } from '../backup/restore/restore-marker.ts';
import { openSealedKey } from '../devices/sealed-key.ts';
import type { DataPaths } from '../storage/data-paths.ts';

/**
 * A restore that waits in the data folder is applied before the data file opens. When it fails, the old company
 * starts, unless it could not be put back either.
 */
export async function restoreIfStaged(paths: DataPaths, host: HostAdapter, log: Log): Promise<void> {
  if (hasStagedRestore(paths.data)) await host.extendBoot?.('restore').catch(() => {});
  try {
    const opensKey = (record: JsonObject) =>
      openSealedKey(host, record).then(
        (key) => key !== undefined,
        () => false,
      );
    await applyStagedRestore(paths, log, { opensKey });
  } catch (error) {
    if (error instanceof HalfRestored) throw error;
    log.error('staged restore failed', { error: errorText(error) });
  }
}
