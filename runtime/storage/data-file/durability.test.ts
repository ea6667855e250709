import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { projectDir } from '../../../scripts/folders.ts';
import { bundledWorker } from '../../../tests/support/bundled-worker.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { databaseFile } from '../data-paths.ts';
import { KvStore } from '../kv-store.ts';
import { currentSchema } from './schema-version.ts';

const sound = { integrity_check: 'ok' };

test('a full disk fails the write and loses nothing', () => {
  const file = databaseFile({ data: tempFolder() });
  const db = databaseAt(currentSchema, file);
  const kv = new KvStore(db);
  db.exec(`PRAGMA max_page_count = ${Number(db.get('PRAGMA page_count')?.page_count) + 20}`);

  let written = 0;
  const writePair = () => {
    kv.set('first', String(written), 1, 0);
    db.tx(() => kv.set('second', String(written), 'x'.repeat(9000), 0));
  };
  expect(() => {
    for (; written < 100; written++) db.tx(writePair);
  }).toThrow('database or disk is full');
  expect(written).toBeGreaterThan(0);

  db.exec('PRAGMA max_page_count = 100000');
  db.tx(() => kv.set('later', 'room again', true, 0));
  db.close();
  const reopened = databaseAt(currentSchema, file);
  const counts = ['first', 'second', 'later'].map((ns) => new KvStore(reopened).list(ns).length);
  expect([counts, reopened.get('PRAGMA integrity_check')]).toEqual([[written, written, 1], sound]);
});

/** The number of the last write that the child had acknowledged when it died. */
async function killWriterAfter(data: string, writes: number, logWorker = ''): Promise<number> {
  const script = join(projectDir, 'tests/support/endless-writer.ts');
  const child = spawn(process.execPath, ['--import', 'tsx', script, data, logWorker], {
    cwd: projectDir,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  let output = '';
  child.stdout.on('data', (chunk) => {
    output += chunk;
    if (output.split('\n').length > writes) child.kill('SIGKILL');
  });
  expect(await once(child, 'close')).toEqual([null, 'SIGKILL']);
  return Number(output.split('\n').at(-2));
}

test('a process killed again and again while it writes leaves every acknowledged write whole', async () => {
  const data = tempFolder();
  let acknowledged = 0;
  // No look in between: each writer must come up on what the last one left. The longer runs pass checkpoints.
  for (const writes of [1, 40, 250, 7, 400]) acknowledged = await killWriterAfter(data, writes);
  // By then a thread is at it, too.
  const logWorker = await bundledWorker(join(projectDir, 'runtime/storage/log-thread/log-worker.ts'));
  for (const writes of [9000, 10_000]) acknowledged = await killWriterAfter(data, writes, logWorker);

  const db = databaseAt(currentSchema, databaseFile({ data }));
  const held = (ns: string) => db.get('SELECT count(*) AS rows, max(updated_at) AS last FROM kv WHERE ns = ?', [ns]);
  const first = held('first');
  expect(first?.rows).toBeGreaterThanOrEqual(Math.max(acknowledged, 698));
  expect([first?.last, held('second'), db.get('PRAGMA integrity_check')]).toEqual([first?.rows, first, sound]);
}, 120_000);
