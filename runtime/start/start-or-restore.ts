import { errorText } from '../../common/errors.ts';
import { copyFiles, listPreUpgradeCopies } from '../../machine/companies/data-copies.ts';
import { type Made, newestFirst } from '../../machine/files/order-of-making.ts';
import { RuntimeLog } from '../../machine/log/runtime-log.ts';
import { checkBackup } from '../backup/check-backup.ts';
import { backupsIn } from '../backup/company-backups.ts';
import { checkDatabase } from '../backup/database-program.ts';
import { failedRestore, stageRestore } from '../backup/restore/restore-marker.ts';
import { pruneRepairCopies, putCopyBack } from '../server/repair/put-copy-back.ts';
import { currentSchema, oldestSchema } from '../storage/data-file/schema-version.ts';
import { isUpgradeError } from '../storage/data-file/upgrade-error.ts';
import { type DataPaths, makeDataPaths } from '../storage/data-paths.ts';
import { type RuntimeHandle, type StartOptions, startRuntime } from './start-runtime.ts';

/** What can take the place of data that cannot be read. */
interface Spare extends Made {
  kind: 'backup' | 'copy from before an update';
  path: string;
  /** Fails for one that is not whole. */
  check(): Promise<unknown>;
  putBack(): Promise<void>;
}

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
    const begun = Date.now();
    return startRuntime(options).catch((cause) => {
      const failed = failedRestore(options.dataDir);
      if (!failed || failed.at < begun) throw cause;
      throw new Error(`The backup could not be put in place: ${failed.error}`, { cause });
    });
  }
}

async function restoreNewest({ dataDir, resourcesDir, restore }: StartOptions, damage: Error): Promise<void> {
  const refusals: string[] = [];
  for (const spare of sparesOf(makeDataPaths({ data: dataDir, resources: resourcesDir }))) {
    const { kind, path, createdAt } = spare;
    try {
      await spare.check();
    } catch (error) {
      refusals.push(`${path}: ${errorText(error)}`);
      continue;
    }
    if (restore) return spare.putBack();
    const offer = `The newest ${kind}, from ${new Date(createdAt).toLocaleString()}, is whole: ${path}`;
    throw new Error(`${damage.message}\n${offer}\nStart with --restore to put it in place. The damaged data is kept.`);
  }
  throw new Error([damage.message, 'There is no backup to restore in its folder "backups".', ...refusals].join('\n'));
}

/** The newest first. */
function sparesOf(paths: DataPaths): Spare[] {
  const { data } = paths;
  const backups = backupsIn(data).map(
    ({ path, manifest: { createdAt, order } }): Spare => ({
      kind: 'backup',
      path,
      createdAt,
      order,
      check: () => checkBackup(paths, path),
      putBack: async () => stageRestore(data, path, Date.now()),
    }),
  );
  const copies = listPreUpgradeCopies(data)
    .filter(({ schema }) => schema >= oldestSchema && schema <= currentSchema)
    .map(({ id, createdAt, order }): Spare => {
      const path = copyFiles(data, id).data;
      return {
        kind: 'copy from before an update',
        path,
        createdAt,
        order,
        check: () => checkDatabase(paths, path),
        async putBack() {
          const log = new RuntimeLog({ dir: paths.logs });
          const kept = await putCopyBack(data, { path, createdAt, now: Date.now(), log });
          log.info('copy restored', { id, kept, pruned: pruneRepairCopies(data, kept) });
          log.close();
        },
      };
    });
  return [...backups, ...copies].sort(newestFirst);
}
