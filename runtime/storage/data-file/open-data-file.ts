import { chmodSync, existsSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { agentFiles, agentsDir } from '../agent-folder.ts';
import { Database } from '../database.ts';
import { addIndexes, lacksIndexes } from './add-indexes.ts';
import { markCopyMigrated } from './copies/copy-manifests.ts';
import { makePreUpgradeCopy } from './copies/make-pre-upgrade-copy.ts';
import { migrateSchema } from './migrate-schema.ts';
import { failureReason, refuseKnown, refuseLegacyFolder, refuseUnknownSchema } from './refusals.ts';
import { currentSchema, oldestSchema, schemaVersionOf } from './schema-version.ts';
import { UpgradeError } from './upgrade-error.ts';

export interface OpenOptions {
  file: string;
  dataDir: string;
  /** The app's version. */
  version: string;
  now: () => number;
  log: Log;
  migrateFn?: (db: Database) => unknown;
  /** What it changes is marked as nobody's edit. */
  settleIn?: (db: Database) => unknown;
  /** From then on, whatever other PCs are to hear of leaves a mark. */
  markChanges(db: Database, now: () => number): void;
}

/** The company's database at the current schema. Data it refuses, with an `UpgradeError`, is not written to. */
export function openDataFile(options: OpenOptions): Database {
  let db: Database | undefined;
  try {
    refuseLegacyFolder(options.file, options.dataDir);
    // Before a writable connection exists: merely opening and closing one may change the file.
    refuseUnusable(schemaBeforeOpening(options.file), options);
    closeToOthers(options.file);
    db = new Database(options.file);
    upgrade(db, options);
    options.settleIn?.(db);
    options.markChanges(db, options.now);
    return db;
  } catch (error) {
    db?.close();
    if (!(error instanceof UpgradeError)) refuseKnown(error, options.file);
    throw error;
  }
}

/**
 * SQLite lets every account of this computer read what it makes, and the person may have made the folder so too. New
 * files beside the database get its mode.
 */
function closeToOthers(file: string): void {
  if (!existsSync(file)) attempt(() => writeFileSync(file, '', { flag: 'wx', mode: 0o600 }));
  for (const each of [file, `${file}-wal`, `${file}-shm`]) attempt(() => chmodSync(each, 0o600));
}

/** Whether the next opening will copy and upgrade the file or index it, which can take longer than a start may. */
export function restoreOffered(file: string): boolean {
  try {
    return readDataFile(file, (db) => {
      const schema = schemaVersionOf(db);
      return schema >= oldestSchema && (schema < currentSchema || (schema === currentSchema && lacksIndexes(db)));
    });
  } catch {
    return false;
  }
}

/** Whether damage has left the file's tables findable, and the schema by which to read them. */
export function isRescuable(file: string): boolean {
  return attempt(() => readDataFile(file, schemaVersionOf) > 0) ?? false;
}

/** This app would lose what it does not know of, so it leaves the file alone, also a damaged one. */
export function isOfNewerApp(file: string): boolean {
  return attempt(() => readDataFile(file, schemaVersionOf) > currentSchema) ?? false;
}

/** Without a file, an empty database is read. */
export function readDataFile<Result>(file: string, read: (db: Database) => Result): Result {
  const db = existsSync(file) ? new Database(file, { damaged: true }) : new Database(':memory:');
  try {
    db.get('SELECT count(*) FROM sqlite_master');
    return read(db);
  } finally {
    db.close();
  }
}

/** 0 where there is no data yet; nothing when only a writable connection can tell. */
function schemaBeforeOpening(file: string): number | undefined {
  if (!statSync(file, { throwIfNoEntry: false })?.size) return 0;
  try {
    return readDataFile(file, schemaVersionOf);
  } catch (error) {
    refuseKnown(error, file);
    // A journal that waits to be rolled back, say.
    return undefined;
  }
}

function refuseUnusable(schema: number | undefined, { file, dataDir }: OpenOptions): void {
  if (schema === 0) refuseLostData(file, dataDir);
  if (schema !== undefined) refuseUnknownSchema(schema);
}

function upgrade(db: Database, options: OpenOptions): void {
  const { dataDir, version, now, log, migrateFn = migrateSchema } = options;
  const from = schemaVersionOf(db);
  refuseUnusable(from, options);
  const needsCopy = from > 0 && from < currentSchema;
  if (needsCopy) copyFirst(db, from, options);
  try {
    migrateFn(db);
  } catch (cause) {
    const dataSchema = schemaReached(db) ?? from;
    refuseKnown(cause, options.file, dataSchema);
    const message = `Updating the data from schema ${dataSchema} failed: ${failureReason(cause)}`;
    throw new UpgradeError('migration_failed', message, { dataSchema, cause });
  }
  guarded(log, 'indexes not added', () => addIndexes(db));
  if (needsCopy)
    guarded(log, 'pre-update copy not marked as migrated', () => markCopyMigrated(dataDir, version, now()));
}

function copyFirst(db: Database, from: number, { file, dataDir, version, now, log }: OpenOptions): void {
  try {
    const { id, schema } = makePreUpgradeCopy(db, { dataDir, file, version, from, now });
    log.info('pre-update copy ready', { id, schema, to: currentSchema });
  } catch (cause) {
    if (cause instanceof UpgradeError) throw cause;
    refuseKnown(cause, file, from);
    const message = `The safety copy before the update could not be made: ${failureReason(cause)}`;
    throw new UpgradeError('backup_failed', message, { dataSchema: from, cause });
  }
}

function schemaReached(db: Database): number | undefined {
  try {
    return schemaVersionOf(db);
  } catch {
    return undefined;
  }
}

/**
 * A company whose data file has vanished or was emptied would pass for a new one, and the person for somebody who has
 * never been here. Its agents' folders tell.
 */
function refuseLostData(file: string, dataDir: string): void {
  const agents = agentsDir(dataDir);
  // One that is there and cannot be read fails here: nobody knows then that the company is new.
  const names = statSync(agents, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(agents) : [];
  if (!names.some((name) => existsSync(join(agents, name, agentFiles.manifest)))) return;
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  const state = size === undefined ? 'is gone' : size === 0 ? 'is empty' : 'has no tables';
  throw new UpgradeError('data_unreadable', `The data file of this company ${state}: ${file}`);
}
