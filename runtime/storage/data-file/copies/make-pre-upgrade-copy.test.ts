import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { copiesDir, listPreUpgradeCopies, preUpgradeCopyPath } from '../../../../machine/companies/data-copies.ts';
import { databaseAt } from '../../../../tests/support/database-at.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { databaseFile } from '../../data-paths.ts';
import { markCopyMigrated } from './copy-manifests.ts';
import { makePreUpgradeCopy } from './make-pre-upgrade-copy.ts';

function setUp() {
  const dataDir = `${tempFolder()}/it's here`;
  const db = databaseAt();
  const copy = (version: number, freeBytes?: number, now = version) =>
    makePreUpgradeCopy(db, {
      dataDir,
      file: databaseFile({ data: dataDir }),
      version: `v${version}`,
      from: 120,
      now: () => now,
      freeBytes,
    });
  return { dataDir, copy };
}

test('two copies are kept, and through failed upgrades also the last one of whole data', () => {
  const { dataDir, copy } = setUp();
  const listed = () => listPreUpgradeCopies(dataDir).map((made) => made.appVersion + (made.partial ? ' partial' : ''));
  for (const version of [1, 2]) markCopyMigrated(dataDir, copy(version).appVersion, version);
  copy(3);
  expect(listed()).toEqual(['v3', 'v2']);

  for (const version of [4, 5, 6]) copy(version);
  expect(listed()).toEqual(['v6 partial', 'v5 partial', 'v3']);
  expect(readdirSync(copiesDir(dataDir))).toHaveLength(6);
  expect(preUpgradeCopyPath(dataDir, '../pre-upgrade/v3-s120')).toBeUndefined();
});

test('a copy from while the clock was ahead drives no later one out', () => {
  const { dataDir, copy } = setUp();
  for (const [version, now] of [
    [1, 900],
    [2, 20],
    [3, 30],
  ] as const) {
    markCopyMigrated(dataDir, copy(version, undefined, now).appVersion, now);
  }
  expect(listPreUpgradeCopies(dataDir)).toMatchObject([{ appVersion: 'v3', createdAt: 30 }, { appVersion: 'v2' }]);
});

test('a copy that would not fit is not begun', () => {
  const { dataDir, copy } = setUp();
  expect(() => copy(1, 5.5 * 1024 * 1024)).toThrow('needs 64.0 MB of free disk space, and 5.5 MB are free');
  expect(readdirSync(copiesDir(dataDir))).toEqual([]);
});
