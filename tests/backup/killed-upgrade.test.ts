import { expect, test } from 'vitest';
import { copyFiles, listPreUpgradeCopies } from '../../machine/companies/data-copies.ts';
import { oldestSchema } from '../../runtime/storage/data-file/schema-version.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { Database } from '../../runtime/storage/database.ts';
import { databaseAt } from '../support/database-at.ts';
import { insertRows } from '../support/insert-rows.ts';
import { launchRuntime } from '../support/runtime.ts';
import { tempFolder } from '../support/temp-folder.ts';

const lines = 3000;

/** As the oldest version that can still be upgraded left it. */
function oldCompany(): string {
  const data = tempFolder();
  const db = databaseAt(oldestSchema, databaseFile({ data }));
  const each = <Row>(row: (n: number) => Row) => Array.from({ length: lines }, (_, n) => row(n));
  const byPerson = { author_id: 'human', author_kind: 'human' };
  db.tx(() => {
    insertRows(db, 'agents', { id: 'ag_1', name: 'Mara', avatar: { kind: 'initials', value: 'M' }, mode: 'manager' });
    insertRows(db, 'conversations', { id: 'ch_1', title: 'Launch', created_by: 'human' });
    insertRows(db, 'members', { conversation_id: 'ch_1', member_id: 'ag_1', kind: 'agent' });
    insertRows(
      db,
      'messages',
      ...each((n) => ({ id: `ms_${n}`, seq: n + 1, conversation_id: 'ch_1', ...byPerson, body: `Line ${n}` })),
    );
    insertRows(
      db,
      'tasks',
      ...each((n) => ({ id: `tk_${n}`, title: `Task ${n}`, status: 'working', assignee_kind: 'human' })),
    );
  });
  db.close();
  return data;
}

function contentOf(db: Database): unknown[] {
  const count = (sql: string) => db.get(`SELECT count(*) AS n FROM ${sql}`)?.n;
  return [
    count("messages WHERE body GLOB 'Line *'"),
    count("tasks WHERE title GLOB 'Task *'"),
    db.get('PRAGMA integrity_check')?.integrity_check,
    db.all('PRAGMA foreign_key_check'),
  ];
}

test('a company of an old version that is killed again and again while it is upgraded comes up whole', async () => {
  const data = oldCompany();
  let kills = 0;
  let isUp = false;
  // Each start gets a little further.
  for (let ms = 50; !isUp; ms *= 1.1 + Math.random() / 4) {
    const start = launchRuntime({ data, signal: AbortSignal.timeout(Math.round(ms)) });
    isUp = await start.then(
      () => true,
      () => false,
    );
    if (!isUp) kills++;
  }
  expect(kills).toBeGreaterThan(2);
  const whole = [lines, lines, 'ok', []];
  const [copy] = listPreUpgradeCopies(data);
  const files = [databaseFile({ data }), copyFiles(data, copy?.id ?? '').data];
  const contents = files.map((file) => {
    const db = new Database(file, { readonly: true });
    const content = contentOf(db);
    db.close();
    return content;
  });
  expect(contents).toEqual([whole, whole]);
  expect(copy).toMatchObject({ schema: oldestSchema });
});
