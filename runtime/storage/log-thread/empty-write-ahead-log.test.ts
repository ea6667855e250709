import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { currentSchema } from '../data-file/schema-version.ts';
import { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';
import { emptyWriteAheadLog } from './empty-write-ahead-log.ts';

test('the log of deleted rows is emptied once nobody reads it any more', async () => {
  const file = join(tempFolder(), 'company.db');
  const db = databaseAt(currentSchema, file);
  const reader = new Database(file);
  reader.raw.exec('BEGIN; SELECT * FROM kv');
  new KvStore(db).set('words', 'deleted', 'x', 0);

  emptyWriteAheadLog({ db, log: console as never });
  expect(statSync(`${file}-wal`).size).toBeGreaterThan(0);
  reader.raw.exec('COMMIT');
  await vi.waitFor(() => expect(statSync(`${file}-wal`).size).toBe(0), 5000);
  expect(db.raw.pragma('busy_timeout', { simple: true })).toBe(5000);
});
