import { errorText } from '../../common/errors.ts';
import { checkBackup } from '../backup/check-backup.ts';
import { companyBackups } from '../backup/company-backups.ts';
import { stageRestore } from '../backup/restore/restore-marker.ts';
import { isUpgradeError } from '../storage/data-file/upgrade-error.ts';
import { makeDataPaths } from '../storage/data-paths.ts';
import { type RuntimeHandle, type StartOptions, startRuntime } from './start-runtime.ts';

/**
 * How a company starts without a window. Instead of data that cannot be read it offers the newest backup, and takes it
 * when `restore` says so: a flag that stays in a service's command line does nothing while the data is well.
 */
export async function startOrRestore(options: StartOptions): Promise<RuntimeHandle> {
  try {
    return await startRuntime(options);
  } catch (error) {
    if (!isUpgradeError(error) || error.stage !== 'data_unreadable') throw error;
    await restoreNewest(options, error);
    return startRuntime(options);
  }
}

async function restoreNewest({ dataDir, resourcesDir, restore }: StartOptions, damage: Error): Promise<void> {
  const refusals: string[] = [];
  for (const { path, createdAt } of companyBackups(dataDir)) {
    try {
      await checkBackup(makeDataPaths({ data: dataDir, resources: resourcesDir }), path);
    } catch (error) {
      refusals.push(`${path}: ${errorText(error)}`);
      continue;
    }
    if (restore) return stageRestore(dataDir, path, Date.now());
    const offer = `The newest backup, from ${new Date(createdAt).toLocaleString()}, is whole: ${path}`;
    throw new Error(`${damage.message}\n${offer}\nStart with --restore to put it in place. The damaged data is kept.`);
  }
  throw new Error([damage.message, 'There is no backup to restore in its folder "backups".', ...refusals].join('\n'));
}
