import { existsSync, lstatSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { Database } from '../../database.ts';
import { KvStore } from '../../kv-store.ts';
import { migrateSchema } from '../migrate-schema.ts';
import { giveBackSpace } from './give-back-space.ts';
import { needsPacking, packDataFile, removeCutOffPacking } from './pack-data-file.ts';

function filled(file: string, pictures: number): Database {
  const db = new Database(file);
  migrateSchema(db);
  const kv = new KvStore(db);
  db.tx(() => {
    for (let n = 0; n < pictures; n++) kv.set('picture', String(n), 'x'.repeat(80_000), 0);
  });
  return db;
}

function deleteMost(db: Database): void {
  db.run("DELETE FROM kv WHERE ns = 'picture' AND key <> '7'");
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
}

test('a data file gets small again once most of it was deleted, also one that was made before this could be', async () => {
  const file = join(tempFolder(), 'ostrel.db');
  // As older versions made them.
  new Sqlite(file).exec('CREATE TABLE older (a); DROP TABLE older').close();
  const old = filled(file, 1000);
  deleteMost(old);
  await giveBackSpace(old);
  old.close();
  expect([needsPacking(file), statSync(file).size > 70_000_000]).toEqual([true, true]);

  packDataFile(file, (db) => new KvStore(db).set('prepared', 'yes', true, 0));
  expect([needsPacking(file), statSync(file).size < 5_000_000]).toEqual([false, true]);
  const db = filled(file, 300);
  deleteMost(db);
  // It matters most where little room is left.
  await giveBackSpace(db, () => 30_000_000);
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  expect(statSync(file).size).toBeLessThan(15_000_000);
  expect(db.all('SELECT key FROM kv ORDER BY key')).toEqual([{ key: '7' }, { key: 'yes' }]);
  expect(db.get('PRAGMA integrity_check')).toEqual({ integrity_check: 'ok' });
  db.close();
});

test('packing loses no write of others, follows a link to the file, and leaves nothing behind once it was cut off', () => {
  const [file, link] = [join(tempFolder(), 'ostrel.db'), join(tempFolder(), 'ostrel.db')];
  filled(file, 3).close();
  symlinkSync(file, link);
  const write = (key: string) => {
    const other = new Database(file);
    new KvStore(other).set('written', key, true, 0);
    other.close();
  };
  expect(() => packDataFile(link, () => write('meanwhile'))).toThrow('Something else has written');
  const inode = statSync(file).ino;
  packDataFile(link, () => {});
  expect([lstatSync(link).isSymbolicLink(), statSync(file).ino === inode]).toEqual([true, false]);
  const db = new Database(link);
  expect(db.get("SELECT key FROM kv WHERE ns = 'written'")).toEqual({ key: 'meanwhile' });
  db.close();

  const left = ['', '-journal'].map((end) => `${file}.packed.part${end}`);
  for (const path of left) writeFileSync(path, 'cut off');
  expect([removeCutOffPacking(link), removeCutOffPacking(link), ...left.map(existsSync)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
