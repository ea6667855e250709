import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { asNumber, asObject } from '../../../common/json.ts';
import { copyFiles, listPreUpgradeCopies } from '../../../machine/companies/data-copies.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { dataSchema, hasDataFile, knownSchema, oldestSchema, schemaOf } from './data-schema.ts';

export interface DataProblem {
  reason: 'old_folder' | 'unreadable' | 'older_schema' | 'migration_failed';
  schema?: number;
}

/** Why this version cannot open the company in this folder. */
export function findDataProblem(dataDir: string, version: string): DataProblem | undefined {
  if (!hasDataFile(dataDir)) {
    return isOldLayout(dataDir) ? { reason: 'old_folder', schema: knownSchema(legacyFolder(dataDir)) } : undefined;
  }
  const schema = dataSchema(dataDir);
  if (typeof schema === 'number' && schema > 0 && schema < oldestSchema) return { reason: 'older_schema', schema };
  const problem = schema === 'unreadable' ? { reason: schema } : startProblem(dataDir, version);
  // The repair screen offers the copy, which a company that is set aside would be without.
  return problem?.reason === 'unreadable' && hasGoodCopy(dataDir) ? undefined : problem;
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

function hasGoodCopy(dataDir: string): boolean {
  return listPreUpgradeCopies(dataDir).some(({ id }) => {
    const schema = schemaOf(copyFiles(dataDir, id).data);
    return typeof schema === 'number' && schema >= oldestSchema;
  });
}

/** What the runtime of this version found when it last tried. */
function startProblem(dataDir: string, version: string): DataProblem | undefined {
  const record = asObject(readJsonFile(join(dataDir, 'boot.json')));
  const { code, dataSchema: found } = asObject(record.repair);
  const schema = asNumber(found);
  if (record.version !== version) return undefined;
  if (code === 'data_unreadable') return { reason: 'unreadable', schema };
  const failed = code === 'migration_failed' && schema !== undefined && schema >= oldestSchema;
  return failed ? { reason: 'migration_failed', schema } : undefined;
}
