import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { bundledWorker } from '../../../tests/support/bundled-worker.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../tests/support/insert-rows.ts';
import { numberedPc } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { currentSchema } from '../../storage/data-file/schema-version.ts';
import { Database } from '../../storage/database.ts';
import { mergeInThread } from './merge-in-thread.ts';
import { phases } from './phases.ts';

const lines = 20_000;

/** A PC with an old company, and what it does to become the second one of another. */
async function oldCompany() {
  const file = join(tempFolder(), 'company.db');
  const workerFile = await bundledWorker(fileURLToPath(new URL('merge-worker.ts', import.meta.url)));
  const pc = numberedPc('old', 1, databaseAt(currentSchema, file), workerFile);
  const write = (id: string) => insertRows(pc.db, 'messages', { id, seq: id.slice(1), conversation_id: '1.1.1' });
  pc.db.tx(() => {
    insertRows(pc.db, 'conversations', { id: '1.1.1', title: 'Launch' });
    for (let n = 0; n < lines; n++) write(`m${n}`);
  });
  const company = numberedPc('new', 2).numbers.lists();
  const linesByChat = () => lookUp(pc.db, 'SELECT conversation_id, count(*) FROM messages GROUP BY 1');
  return { ...pc, file, write, linesByChat, join: () => pc.numbers.join(company, { user: 1, device: 2 }) };
}

test('while the ids of an old company move, its PC goes on answering', async () => {
  const { join, linesByChat, log } = await oldCompany();
  const joining = join();
  let isOver = false;
  void joining.finally(() => (isOver = true));
  const answers: object[] = [];
  while (!isOver) {
    answers.push(linesByChat());
    await sleep(1);
  }
  expect((await joining).ids).toEqual([['1.1.1', '1.2.1']]);
  expect(answers.length).toBeGreaterThan(5);
  expect([answers[0], linesByChat()]).toEqual([{ '1.1.1': lines }, { '1.2.1': lines }]);
  expect(log.entries.filter(({ message }) => message.includes('did not finish'))).toEqual([]);
});

test('what is written while ids move stays, and its ids follow', async () => {
  const { join, linesByChat, write, file, log } = await oldCompany();
  const joining = join();
  const other = new Database(file);
  other.raw.pragma('busy_timeout = 0');
  while (attempt(() => other.tx(() => true))) await sleep(1);
  other.close();
  write(`m${lines}`);
  expect(linesByChat()).toEqual({ '1.1.1': lines + 1 });
  await joining;
  expect(linesByChat()).toEqual({ '1.2.1': lines + 1 });
  expect(log.entries).toContainEqual(expect.objectContaining({ fields: { outcome: 'gave way' } }));
});

test('what is written here is stored, however long the thread takes to hear that it has to stop', async () => {
  const folder = tempFolder();
  const [db, workerFile] = [databaseAt(undefined, join(folder, 'company.db')), join(folder, 'worker.mjs')];
  db.raw.pragma('busy_timeout = 0');
  const slow = `
    import { workerData } from 'node:worker_threads';
    import Sqlite from '${import.meta.resolve('better-sqlite3')}';
    const db = new Sqlite(workerData.file);
    Atomics.store(workerData.phase, 0, ${phases.works});
    db.exec('BEGIN IMMEDIATE; DELETE FROM kv');
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2500);
    db.exec('ROLLBACK');
    Atomics.store(workerData.phase, 0, ${phases.hasEnded});
    Atomics.notify(workerData.phase, 0);`;
  writeFileSync(workerFile, slow);
  const lists = { users: [], devices: [] };
  const merging = mergeInThread(db, workerFile, { lists, hasVersions: false, at: 1 }, () => {});
  while (attempt(() => db.raw.exec('BEGIN IMMEDIATE; ROLLBACK'))) await sleep(1);
  insertRows(db, 'conversations', { id: '1.1.1', title: 'Launch' });
  expect(await merging).toBe('gave way');
  expect(lookUp(db, 'SELECT id, title FROM conversations')).toEqual({ '1.1.1': 'Launch' });
});
