import { copyFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { currentSchema } from '../../storage/data-file/schema-version.ts';
import { packDataFile } from '../../storage/data-file/space/pack-data-file.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { givenBefore } from '../../storage/numbers/given-before.ts';
import { movedHere } from './after-restore.ts';
import { followMovedData, forgetPlace, movePlace } from './moved-data.ts';

/** A data file that was opened on the machine "home", and what a start makes of it after `harm`. */
function startAfter(harm: (file: string) => void, machine: string | undefined) {
  const file = join(tempFolder(), 'ostrel.db');
  const open = (machine?: string) => {
    const db = new Database(file);
    const found = followMovedData(db, { file, machine, usedAt: 1, now: 2 });
    const state = { found, counted: givenBefore(db).counter, asks: new KvStore(db).has(...movedHere) };
    db.close();
    return state;
  };
  databaseAt(currentSchema, file).close();
  open('home');
  harm(file);
  const state = open(machine);
  // It is told once.
  expect(open(machine)).toEqual({ ...state, found: 'here' });
  return state;
}

function putBack(file: string): void {
  copyFileSync(file, `${file}.copy`);
  rmSync(file);
  renameSync(`${file}.copy`, file);
}

const well = { found: 'here', counted: 0, asks: false };

test.each<[string, (file: string) => void, string | undefined]>([
  ['is as it was', () => {}, 'home'],
  ['lies on a disk that another machine has now, or in a container that was made anew', () => {}, 'other'],
  ['was moved on its disk', (file) => renameSync(file, file), 'home'],
  [
    'was compacted',
    (file) => {
      const db = new Database(file);
      db.run('VACUUM');
      db.close();
    },
    'home',
  ],
  ['was packed', (file) => packDataFile(file, movePlace), 'home'],
  [
    'was put in place by the app itself',
    (file) => {
      putBack(file);
      const db = new Database(file);
      forgetPlace(db);
      db.close();
    },
    'other',
  ],
])('a data file that %s is nothing new', (_, harm, machine) => {
  expect(startAfter(harm, machine)).toEqual(well);
});

test('a copy counts on by a leap of its own, and asks what becomes of the other one where there may be one', () => {
  const replaced = startAfter(putBack, 'home');
  expect(replaced).toMatchObject({ found: 'replaced', asks: false });
  // Some systems and many containers have no id.
  expect(startAfter(putBack, undefined)).toMatchObject({ found: 'replaced', asks: false });
  const copied = startAfter(putBack, 'other');
  expect(copied).toMatchObject({ found: 'copied', asks: true });
  expect(copied.counted).toBeGreaterThan(1_000_000);
  expect(copied.counted).not.toBe(replaced.counted);
  const copiedAndPacked = startAfter((file) => {
    putBack(file);
    packDataFile(file, movePlace);
  }, 'other');
  expect(copiedAndPacked).toMatchObject({ found: 'copied', asks: true });
});
