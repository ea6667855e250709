import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { listPreUpgradeCopies, preUpgradeCopyPath } from '../../../machine/companies/data-copies.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { insertRows, lookUp } from '../../../tests/support/insert-rows.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { markSharedChanges } from '../../sync/records/mark-shared-changes.ts';
import { databaseFile } from '../data-paths.ts';
import { Database } from '../database.ts';
import { openDataFile, restoreOffered } from './open-data-file.ts';
import { currentSchema, schemaVersionOf, writeSchemaVersion } from './schema-version.ts';

function folder(dataDir = tempFolder()) {
  const file = databaseFile({ data: dataDir });
  const open = () =>
    closedLater(
      openDataFile({ file, dataDir, version: '2.0+b', now: () => 7, log: memoryLog(), markChanges: markSharedChanges }),
    );
  return { dataDir, file, open };
}

function closedLater(db: Database): Database {
  onTestFinished(() => void (db.raw.open && db.close()));
  return db;
}

function folderAt(version: number, prepare: (db: Database) => void = () => {}) {
  const made = folder();
  const db = databaseAt(version, made.file);
  insertRows(db, 'tasks', { id: 't', title: 'Pay the rent' });
  prepare(db);
  db.close();
  return made;
}

const titles = (db: Database) => lookUp(db, 'SELECT id, title FROM tasks');
const newer = currentSchema + 1;
const refusal = (fields: object) =>
  expect.objectContaining({ name: 'UpgradeError', appSchema: currentSchema, ...fields });

/** Without what ALTER TABLE does to the text of a definition. */
function schemaOf(db: Database): string[] {
  return db
    .all("SELECT type, name, tbl_name, sql FROM sqlite_schema WHERE name NOT GLOB 'sqlite_stat*' ORDER BY name")
    .map((row) =>
      Object.values(row)
        .join(' ')
        .replace(/\s*([(),])\s*|"/g, '$1')
        .replace(/\s+/g, ' '),
    );
}

test.each([91, 109, 110, 113, 125, 134])('data of schema %i is copied, then gets the schema of a new file', (from) => {
  const fresh = folder();
  const old = folderAt(from);
  expect([restoreOffered(fresh.file), restoreOffered(old.file)]).toEqual([false, true]);

  const db = old.open();
  expect(schemaOf(db)).toEqual(schemaOf(fresh.open()));
  expect([schemaVersionOf(db), titles(db), restoreOffered(old.file)]).toEqual([
    currentSchema,
    { t: 'Pay the rent' },
    false,
  ]);
  expect(db.get('PRAGMA foreign_keys')).toEqual({ foreign_keys: 1 });

  expect(existsSync(join(fresh.dataDir, 'backups'))).toBe(false);
  const id = `2.0_b-s${from}`;
  expect(listPreUpgradeCopies(old.dataDir)).toMatchObject([{ id, appVersion: '2.0+b', schema: from, migratedAt: 7 }]);
  const copy = closedLater(new Database(preUpgradeCopyPath(old.dataDir, id)!, { readonly: true }));
  expect([schemaVersionOf(copy), titles(copy)]).toEqual([from, { t: 'Pay the rent' }]);
});

test('another account on this computer reads none of it, in whatever folder it lies', () => {
  const { dataDir, open } = folder();
  chmodSync(dataDir, 0o755);
  const othersRead = () => readdirSync(dataDir).filter((name) => statSync(join(dataDir, name)).mode & 0o077);
  const first = open();
  expect(othersRead()).toEqual([]);
  first.close();
  // As an earlier version left it.
  chmodSync(join(dataDir, 'ostrel.db'), 0o644);
  open();
  expect([readdirSync(dataDir).length, othersRead()]).toEqual([3, []]);
});

test('an upgrade that fails half-way leaves usable data, and the next start goes on behind the first copy', () => {
  const { dataDir, file, open } = folderAt(91, (db) => db.exec('ALTER TABLE tasks ADD COLUMN colour TEXT'));
  const message =
    'Updating the data from schema 109 failed: Migration 110: tasks has columns this migration does not know (colour).';
  expect(open).toThrow(refusal({ stage: 'migration_failed', dataSchema: 109, message }));
  expect(listPreUpgradeCopies(dataDir)[0]).not.toHaveProperty('migratedAt');

  const left = new Database(file);
  expect([schemaVersionOf(left), titles(left)]).toEqual([109, { t: 'Pay the rent' }]);
  left.exec('ALTER TABLE tasks DROP COLUMN colour');
  left.close();

  expect(titles(open())).toEqual({ t: 'Pay the rent' });
  expect(listPreUpgradeCopies(dataDir)).toMatchObject([{ schema: 91, migratedAt: 7 }]);
});

test('data that was worked on since an upgrade gets a copy of its own before the next one', () => {
  const { dataDir, file, open } = folderAt(134);
  open().close();
  // The person went back to the copy, and worked on in it.
  const id = '2.0_b-s134';
  copyFileSync(preUpgradeCopyPath(dataDir, id)!, file);
  const back = new Database(file);
  back.exec("UPDATE tasks SET title = 'Pay the tax'");
  back.close();

  open();
  const copy = closedLater(new Database(preUpgradeCopyPath(dataDir, id)!, { readonly: true }));
  expect([schemaVersionOf(copy), titles(copy)]).toEqual([134, { t: 'Pay the tax' }]);
});

test('without a copy nothing is upgraded', () => {
  const { dataDir, file, open } = folderAt(134);
  writeFileSync(join(dataDir, 'backups'), 'not a folder');
  expect(open).toThrow(refusal({ stage: 'backup_failed', dataSchema: 134 }));
  expect(restoreOffered(file)).toBe(true);
});

test.each([
  [newer, 'WAL', 'schema_newer', `(schema ${newer}; this version knows ${currentSchema}).`],
  [newer, 'DELETE', 'schema_newer', 'The data was saved by a newer version'],
  [90, 'DELETE', 'migration_failed', 'This data is from an older Tamsel (schema 90). This version cannot open it.'],
])('schema %i with journal %s is refused and not a byte of it changes', (dataSchema, journal, stage, words) => {
  const { dataDir, file, open } = folderAt(currentSchema, (db) => {
    writeSchemaVersion(db, dataSchema);
    db.exec(`PRAGMA journal_mode = ${journal}`);
  });
  const before = readFileSync(file);
  expect(open).toThrow(refusal({ stage, dataSchema, message: expect.stringContaining(words) }));
  expect([readFileSync(file).equals(before), listPreUpgradeCopies(dataDir)]).toEqual([true, []]);
});

test('a damaged file is refused and kept', () => {
  const { file, open } = folder();
  writeFileSync(file, 'garbage '.repeat(200));
  const message = 'The data file cannot be read: file is not a database';
  expect(open).toThrow(refusal({ stage: 'data_unreadable', message }));
  expect(readFileSync(file, 'utf8')).toBe('garbage '.repeat(200));
});

test('a file that cannot be read now is neither damaged nor empty', () => {
  const { dataDir, file, open } = folder();
  open().close();
  writeFiles(dataDir, { 'agents/1.1.1/agent.json': '{}', 'ostrel.db-wal/in-the-way': '' });
  expect(open).toThrow(expect.objectContaining({ code: 'SQLITE_CANTOPEN' }));
  rmSync(`${file}-wal`, { recursive: true });
  expect(schemaVersionOf(open())).toBe(currentSchema);
});

test('no empty company is started beside data in the former folder, unless the person chose that', () => {
  const parent = tempFolder();
  for (const name of ['Tamsel', 'Corvanel']) mkdirSync(join(parent, name));
  writeFileSync(join(parent, 'Corvanel', 'ostrel.db'), '');
  const { dataDir, file, open } = folder(join(parent, 'Tamsel'));
  expect(open).toThrow(refusal({ stage: 'migration_failed', legacyFolder: true }));
  expect(existsSync(file)).toBe(false);

  writeFileSync(join(dataDir, 'old-profile.json'), '{}');
  expect(schemaVersionOf(open())).toBe(currentSchema);
});
