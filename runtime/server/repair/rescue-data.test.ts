import { copyFileSync, existsSync, readdirSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { resourcesDir } from '../../../scripts/folders.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { isShort } from '../../storage/data-file/damage.ts';
import { currentSchema, writeSchemaVersion } from '../../storage/data-file/schema-version.ts';
import { databaseFile, makeDataPaths } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { rescueData } from './rescue-data.ts';

const pageBytes = 4096;
const rows = 300;

/** What a crash leaves of 300 rows and, with `later`, of changes that stand in the log alone; then the file is cut. */
function cutData(cut: number, later?: (kv: KvStore, db: Database) => void) {
  const data = tempFolder();
  const [file, left] = [join(tempFolder(), 'running.db'), databaseFile({ data })];
  const db = databaseAt(undefined, file);
  const kv = new KvStore(db);
  db.tx(() => {
    for (let n = 0; n < rows; n++) kv.set('row', String(n).padStart(3, '0'), 'x'.repeat(1000), 0);
  });
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  later?.(kv, db);
  for (const end of later ? ['', '-wal'] : ['']) copyFileSync(file + end, left + end);
  truncateSync(left, statSync(left).size - cut);
  return { data, file: left, paths: makeDataPaths({ data, resources: resourcesDir }) };
}

const another = (kv: KvStore) => kv.set('later', 'one', 1, 0);

test.each([
  ['its last page', pageBytes, undefined],
  ['its last page, beside a log', pageBytes, another],
  ['many pages and a half, beside a log', 40.5 * pageBytes, another],
])('data without %s is saved but for what stood there, and the original is kept', async (_, cut, later) => {
  const { data, file, paths } = cutData(cut, later);
  const before = readFileSync(file);
  expect(isShort(file)).toBe(true);
  await rescueData(paths, memoryLog());

  const rescued = new KvStore(new Database(file));
  const lost = rows - rescued.list('row').length;
  expect(lost).toBeLessThanOrEqual((Math.ceil(cut / pageBytes) + 1) * 4);
  expect(rescued.list('later')).toHaveLength(later ? 1 : 0);
  const kept = readdirSync(data).find((name) => name.startsWith('before-repair-'));
  expect(readFileSync(join(data, String(kept), 'ostrel.db')).equals(before)).toBe(true);
});

test('data whose missing pages are in the log is whole, and stays where it is', async () => {
  const rewrite = (kv: KvStore, db: Database) =>
    db.tx(() => {
      for (const { key } of kv.list('row')) kv.set('row', key, 'y'.repeat(1000), 0);
    });
  const { data, file, paths } = cutData(3 * pageBytes, rewrite);
  await rescueData(paths, memoryLog());
  expect([isShort(file), readdirSync(data).filter((name) => name.startsWith('before-'))]).toEqual([true, []]);
  expect(new KvStore(new Database(file)).list('row')).toHaveLength(rows);
});

test.each([0, pageBytes])(
  'an older app rescues no data that it does not know, without its last %i bytes',
  async (cut) => {
    const { data, file, paths } = cutData(cut, (_, db) => {
      writeSchemaVersion(db, currentSchema + 1);
      db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    });
    const before = readFileSync(file);
    await rescueData(paths, memoryLog());
    expect([readFileSync(file).equals(before), existsSync(join(data, 'damaged.json'))]).toEqual([true, false]);
  },
);
