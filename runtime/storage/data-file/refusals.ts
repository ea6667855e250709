import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { diskProblemBehind, diskProblemText } from '../../../machine/files/disk-problem.ts';
import { databaseFile } from '../data-paths.ts';
import { isDamage } from './damage.ts';
import { currentSchema, oldestSchema } from './schema-version.ts';
import { UpgradeError } from './upgrade-error.ts';

const keepTheData =
  'Do not delete or overwrite the original data. Back up the entire data folder before trying to recover it.';
/** The data folder of the app's former name, beside the present one. */
export const legacyFolderName = 'Corvanel';
const maxReasonLength = 300;

/** Starting empty beside the folder of the app's former name would look as if the data were lost. */
export function refuseLegacyFolder(file: string, dataDir: string): void {
  if (existsSync(file) || basename(dataDir) !== 'Tamsel' || existsSync(join(dataDir, 'old-profile.json'))) return;
  if (!existsSync(databaseFile({ data: join(dirname(dataDir), legacyFolderName) }))) return;
  throw new UpgradeError(
    'migration_failed',
    `Your data is still in a folder from an older version of Tamsel. This version cannot open it there. ${keepTheData}`,
    { legacyFolder: true },
  );
}

export function refuseUnknownSchema(dataSchema: number): void {
  if (dataSchema > currentSchema) {
    throw new UpgradeError(
      'schema_newer',
      `The data was saved by a newer version of Tamsel (schema ${dataSchema}; this version knows ${currentSchema}).`,
      { dataSchema },
    );
  }
  if (isTooOld(dataSchema)) throw new UpgradeError('migration_failed', tooOldText(dataSchema), { dataSchema });
}

export function isTooOld(schema: number): boolean {
  return schema > 0 && schema < oldestSchema;
}

export function tooOldText(schema: number): string {
  return `This data is from an older Tamsel (schema ${schema}). This version cannot open it. ${keepTheData}`;
}

/** Throws when the cause of the failure is known: the file is damaged, or the disk has a problem. */
export function refuseKnown(cause: unknown, file: string, dataSchema?: number): void {
  if (isDamage(cause)) {
    const message = `The data file cannot be read: ${failureReason(cause)}`;
    throw new UpgradeError('data_unreadable', message, { dataSchema, cause });
  }
  const problem = diskProblemBehind(cause, file);
  if (!problem) return;
  throw new UpgradeError(problem, diskProblemText(problem, file), { dataSchema, cause });
}

export function failureReason(failure: unknown): string {
  return firstLine(errorText(failure)).slice(0, maxReasonLength);
}
