import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '../../common/errors.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import type { HostAdapter } from '../storage/host/host-adapter.ts';
import type { Log } from '../storage/log/log.ts';

/** A restore that waits in the data folder is applied before the data file opens; when it fails, the start goes on. */
export async function restoreIfStaged(paths: DataPaths, host: HostAdapter, log: Log): Promise<void> {
  if (!existsSync(join(paths.data, 'restore-from.json'))) return;
  await host.extendBoot?.('restore').catch(() => {});
  try {
    refuseNotBuilt('applyStagedRestore');
  } catch (error) {
    log.error('staged restore failed', { error: errorText(error) });
  }
}
