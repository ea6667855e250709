import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { dataSchema, hasDataFile, knownSchema, oldestSchema } from './data-schema.ts';

export interface DataProblem {
  reason: 'old_folder' | 'older_schema';
  schema?: number;
}

/**
 * Why no update will ever open the company in this folder. Data that is damaged, or that an update failed on, is left to
 * the repair screen: it knows the backups, and begins anew only when the person says so.
 */
export function findDataProblem(dataDir: string): DataProblem | undefined {
  if (!hasDataFile(dataDir)) {
    return isOldLayout(dataDir) ? { reason: 'old_folder', schema: knownSchema(legacyFolder(dataDir)) } : undefined;
  }
  const schema = dataSchema(dataDir);
  return typeof schema === 'number' && schema > 0 && schema < oldestSchema
    ? { reason: 'older_schema', schema }
    : undefined;
}

/** Where the data lay under the product's former name. */
export function legacyFolder(dataDir: string): string {
  return join(dirname(dataDir), 'Orvanta');
}

export function isOldLayout(dataDir: string): boolean {
  return (
    basename(dataDir) === 'Tamsel' &&
    !hasDataFile(dataDir) &&
    !existsSync(join(dataDir, 'old-profile.json')) &&
    hasDataFile(legacyFolder(dataDir))
  );
}
