import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../tests/support/insert-rows.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { Database } from '../../storage/database.ts';
import { moveAgentFolders } from './move-agent-folders.ts';
import { restampIds } from './restamp-ids.ts';

const swap = new Map([
  [2, 3],
  [3, 2],
]);

/** The records of two users that are alike but for their numbers, and refer to each other in every way there is. */
function company(first: number, second: number): Database {
  const db = databaseAt();
  db.tx(() => {
    db.exec('PRAGMA defer_foreign_keys = ON; DELETE FROM users');
    for (const [name, user, other] of [
      ['Mia', first, second],
      ['Tom', second, first],
    ] as const) {
      const [agent, chat, task, schedule] = [`${user}.1.1`, `${user}.1.2`, `${user}.1.3`, `${user}.1.4`];
      const colleague = `${other}.1.1`;
      insertRows(db, 'agents', { id: agent, name, manager_id: colleague });
      insertRows(db, 'users', { ref: agent, kind: name });
      insertRows(db, 'conversations', { id: chat, title: name, settings: { directPair: [agent, colleague] } });
      insertRows(db, 'members', { conversation_id: chat, member_id: agent, role: name });
      insertRows(db, 'messages', { id: name, conversation_id: chat, author_id: agent, mentions: [colleague] });
      insertRows(db, 'messages_fts', { message_id: name, conversation_id: chat, text: name });
      insertRows(db, 'tasks', { id: task, title: name, conversation_id: chat, source: `chat:${chat}` });
      insertRows(db, 'schedules', { id: schedule, title: name, payload: { [task]: `run:${schedule}:17` } });
      insertRows(db, 'schedule_runs', { schedule_id: schedule, status: 'sent', reason: name });
      insertRows(db, 'wakes', { id: name, agent_id: agent, source: `schedule:${schedule}` });
      insertRows(db, 'split_groups', {
        id: name,
        agent_id: agent,
        thread: `split:${task}`,
        cwd: `/w/agents/${agent}/x`,
      });
      insertRows(db, 'kv', {
        ns: 'addressed',
        key: `${agent}\0${chat}`,
        value: { name, last: `${colleague}\0${chat}` },
      });
      insertRows(db, 'kv', { ns: 'sync.sent', key: `conversations/${chat}`, value: { name, of: `${agent}|main` } });
    }
  });
  return db;
}

const tables = `agents users conversations members messages messages_fts tasks schedules schedule_runs wakes
  split_groups kv`.split(/\s+/);
const contents = (db: Database) => tables.map((table) => db.all(`SELECT * FROM ${table} ORDER BY rowid`));

test('when two users swap numbers, every reference follows its record exactly once', () => {
  const db = company(2, 3);
  const { ids, restamped } = restampIds(db, swap, new Map());
  expect(contents(db)).toEqual(contents(company(3, 2)));
  expect([ids.length, restamped > 0]).toEqual([8, true]);
  expect(lookUp(db, "SELECT message_id, conversation_id FROM messages_fts('tom')")).toEqual({ Tom: '2.1.2' });
});

test('what only looks like a moved id stays', () => {
  const db = databaseAt();
  const meta = {
    range: '~2.1.1',
    pkg: 'left-pad@2.1.1',
    url: 'https://x.test/2.1.1/a',
    said: 'see 2.1.1',
    near: '2.1.10',
  };
  insertRows(db, 'conversations', { id: '2.1.1', title: '2.1.1', settings: meta });
  insertRows(db, 'managed_paths', { cli_version: '2.1.1' });
  expect(restampIds(db, swap, new Map([[1, 7]]))).toEqual({ restamped: 1, ids: [['2.1.1', '3.7.1']] });
  expect(lookUp(db, 'SELECT id, title, settings FROM conversations')).toEqual({ '3.7.1': ['2.1.1', meta] });
});

test('agents’ folders follow their ids, also in a swap, but never over a folder that stays', () => {
  const paths = { data: tempFolder(), workspace: tempFolder() };
  const folders = { '2.1.1': 'Mia', '3.1.1': 'Tom', '4.1.1': 'Eva', '5.1.1': 'stays' };
  for (const root of Object.values(paths)) {
    for (const [id, name] of Object.entries(folders)) mkdirSync(join(root, 'agents', id, name), { recursive: true });
  }
  const ids: [string, string][] = [
    ['2.1.1', '3.1.1'],
    ['3.1.1', '2.1.1'],
    ['4.1.1', '5.1.1'],
    ['4.1.2', '5.1.2'],
  ];
  moveAgentFolders(paths, ids, memoryLog());

  for (const root of Object.values(paths)) {
    const agents = join(root, 'agents');
    const found = readdirSync(agents).map((id) => `${id} ${readdirSync(join(agents, id))}`);
    expect(found.sort()).toEqual(['2.1.1 Tom', '3.1.1 Mia', '4.1.1 Eva', '5.1.1 stays']);
  }
});
