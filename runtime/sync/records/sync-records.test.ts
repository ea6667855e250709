import { expect, test } from 'vitest';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { PlayedLink } from '../harness/played-link.test-support.ts';
import { PlayedPc } from '../harness/played-pc.test-support.ts';

async function twoPcs() {
  let time = 1_000_000;
  const now = () => time++;
  const pair = [new PlayedPc('a', now), new PlayedPc('b', now)] as const;
  const [a, b] = pair;
  a.know(b);
  b.know(a);
  const meet = async () => {
    for (const link of [new PlayedLink(a, b), new PlayedLink(b, a)]) while (!link.isSteady) await link.step('arrives');
  };
  const rows = (sql: string) => pair.map(({ db }) => db.all(sql).map((row) => Object.values(row).join(' ')));
  return { a, b, meet, rows };
}

test('two PCs give each other their records, edits and removals', async () => {
  const { a, b, meet, rows } = await twoPcs();
  insertRows(a.db, 'conversations', { id: 'c1', title: 'Plans' }, { id: 'c2', title: 'Old' });
  insertRows(a.db, 'messages', { id: 'm1', conversation_id: 'c1', body: 'Hello' });
  insertRows(b.db, 'tasks', { id: 't1', title: 'Call Ann' });
  await meet();
  expect(
    rows('SELECT title FROM conversations UNION ALL SELECT body FROM messages UNION ALL SELECT title FROM tasks'),
  ).toEqual(Array(2).fill(['Plans', 'Old', 'Hello', 'Call Ann']));

  a.db.run("UPDATE tasks SET title = 'Call Bob', conversation_id = 'c1'");
  b.db.run("DELETE FROM conversations WHERE id = 'c2'");
  await meet();
  expect(rows('SELECT title, conversation_id FROM tasks UNION ALL SELECT id, title FROM conversations')).toEqual(
    Array(2).fill(['Call Bob c1', 'c1 Plans']),
  );
  expect([...a.log.problems(), ...b.log.problems()]).toEqual([]);
});
