import { copyFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { bundledWorker } from '../../../tests/support/bundled-worker.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { currentSchema } from '../data-file/schema-version.ts';
import { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';
import { startLogThread } from './log-thread.ts';

const workerFile = () => bundledWorker(fileURLToPath(new URL('log-worker.ts', import.meta.url)));

async function filledCompany() {
  const file = join(tempFolder(), 'company.db');
  const db = databaseAt(currentSchema, file);
  startLogThread(db, await workerFile());
  const kv = new KvStore(db);
  const fill = (ns: string) => {
    for (let n = 0; n < 1500; n++) kv.set(ns, String(n), 'x'.repeat(9000), 0);
  };
  const rowsIn = (path: string) => new Database(path).get<{ n: number }>('SELECT count(*) AS n FROM kv')?.n;
  return { file, db, kv, fill, rowsIn };
}

test('a full log goes into the data file while the runtime writes on, and gets small again', async () => {
  const { file, db, kv, fill, rowsIn } = await filledCompany();
  fill('first');
  const log = () => statSync(`${file}-wal`).size;
  expect(log()).toBeGreaterThan(12_000_000);
  for (let n = 0; log() > 4_000_000; n++) {
    await sleep(20);
    kv.set('beside', 'it', n, 0);
  }
  const copy = `${file}.copy`;
  copyFileSync(file, copy);
  expect(rowsIn(copy)).toBeGreaterThanOrEqual(1500);
  db.close();
});

test('whoever replaces the file after it was closed finds nobody at it', async () => {
  const { file, db, fill, rowsIn } = await filledCompany();
  const empty = join(tempFolder(), 'empty.db');
  databaseAt(currentSchema, empty).close();
  fill('first');
  // The thread is about to begin, or has begun.
  await sleep(1000);
  db.close();
  copyFileSync(empty, file);
  await sleep(500);
  expect([rowsIn(file), new Database(file).get('PRAGMA integrity_check')]).toEqual([0, { integrity_check: 'ok' }]);
});

test('what was written is on the disk within seconds, without anybody asking', async () => {
  const { db, kv } = await filledCompany();
  const onDisk = vi.spyOn(db, 'onDisk');
  kv.set('a', 'line', 'Hello', 0);
  await expect.poll(() => onDisk.mock.settledResults[0]?.type, { timeout: 5000 }).toBe('fulfilled');
  db.close();
});
