import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { RepairProblem } from '../../../common/records/repair-state.ts';
import { isTooOld, legacyFolderName } from '../../storage/data-file/refusals.ts';
import { databaseFile } from '../../storage/data-paths.ts';

/** The last version that can still open such old data. */
const lastForOldData = '0.3.14';

/** The folder of the app's former name, when the company's data is still there. */
export function legacyDataFolder(dataDir: string, problem: RepairProblem): string | undefined {
  if (problem.code !== 'migration_failed' || !problem.legacyFolder) return undefined;
  if (basename(dataDir) !== 'Tamsel' || existsSync(databaseFile({ data: dataDir }))) return undefined;
  const folder = join(dirname(dataDir), legacyFolderName);
  return existsSync(databaseFile({ data: folder })) ? folder : undefined;
}

/** The versions that have to be installed first to read data which this one cannot. */
export function versionsThatCanRead({ code, dataSchema = 0 }: RepairProblem, isLegacy: boolean): string[] {
  return code === 'migration_failed' && (isLegacy || isTooOld(dataSchema)) ? [lastForOldData] : [];
}
