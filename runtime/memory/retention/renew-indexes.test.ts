import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { renewIndexes } from './renew-indexes.ts';

test('what an earlier version has indexed is found as well, once a start has gone through it', async () => {
  const { services, chat, say, ben } = await testCompany();
  const { db, kv, chats, tasks } = services;
  const room = chat([ben]);
  for (let n = 0; n < 50; n++) say(room, `${n}: 明天的会议记录, Łukasz`, { deliver: false });
  tasks.create({ title: 'Zadzwoń do Łukasza', createdBy: 'human', assigneeKind: 'human' });
  db.run("UPDATE messages_fts SET text = '明天的会议记录 łukasz'");
  db.run("UPDATE tasks_fts SET text = 'zadzwon do łukasza'");
  db.run("INSERT INTO media_fts (file_id, name, description, tags) VALUES ('f', '会议 łodz.csv', 'zażołc', '')");
  const found = () => [
    ...['会议', 'lukasz'].map((text) => chats.search(text, { limit: 100 }).length),
    tasks.list({ search: 'lukasz' }).length,
  ];
  expect(found()).toEqual([0, 0, 0]);

  kv.delete('search', 'renewed');
  renewIndexes(services);
  await expect.poll(found).toEqual([50, 50, 1]);
  const inMedia = () => db.get('SELECT name, description, tags FROM media_fts');
  await expect.poll(inMedia).toEqual({ name: '会 议 lodz.csv', description: 'zazolc', tags: '' });
});
