import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { type IdMove, movedSince } from '../../../common/numbers/id-moves.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { insertRows, lookUp } from '../../../tests/support/insert-rows.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { sealFor } from '../../memory/folder/note-seal.ts';
import { isOldNote, keepOldNote } from '../../memory/folder/seal-old-notes.ts';
import { directChatOf } from '../../org/chats/stores/direct-chat-queries.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { WakeQueue } from '../../tasks/wakes/wake-queue.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { followMovedIds, noteMovedIds } from './follow-moved-ids.ts';
import { idMoves } from './id-moves.ts';
import { JournalMoves } from './journal-moves.ts';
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
      insertRows(db, 'schedules', { id: schedule, title: name, payload: { of: [task, `run:${schedule}:17`] } });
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

const tables = `agents users conversations members messages tasks schedules schedule_runs wakes
  split_groups kv`.split(/\s+/);
const contents = (db: Database) => tables.map((table) => db.all(`SELECT * FROM ${table} ORDER BY rowid`));

test('when two users swap numbers, every reference follows its record exactly once', () => {
  const db = company(2, 3);
  const { ids, restamped } = restampIds(db, swap, new Map());
  db.run("DELETE FROM kv WHERE ns IN ('former-chat-ids', 'numbers')");
  expect(contents(db)).toEqual(contents(company(3, 2)));
  expect([ids.length, restamped > 0]).toEqual([8, true]);
  const found = "SELECT id, m.conversation_id FROM messages_fts('tom') f JOIN messages m ON m.rowid = f.rowid";
  expect(lookUp(db, found)).toEqual({ Tom: '2.1.2' });
});

test('two agents who change places in the order of numbers find their one-to-one chat, not make a second', () => {
  const db = databaseAt();
  const pair = ['2.1.1', '3.1.1'] as const;
  db.tx(() => {
    db.exec('PRAGMA defer_foreign_keys = ON');
    for (const id of pair) insertRows(db, 'agents', { id, name: id });
    insertRows(db, 'conversations', { id: '2.1.2', title: 'Theirs', settings: { direct: true, directPair: pair } });
    for (const id of pair) insertRows(db, 'members', { conversation_id: '2.1.2', member_id: id });
  });
  restampIds(db, swap, new Map());
  expect(directChatOf(db, ...pair)?.title).toBe('Theirs');
});

test('a wake that is no longer needed is found and cancelled after its agent has changed places with another', () => {
  const db = company(2, 3);
  db.run('DELETE FROM wakes');
  const wakes = new WakeQueue(db, new ManualClock());
  for (const user of [2, 3]) {
    const agentId = `${user}.1.1`;
    wakes.wake({
      wokenBy: ownersWords,
      agentId,
      reason: 'answer',
      coalesceKey: `security:${user}.1.2:step`,
      note: `was ${user}`,
    });
    wakes.wake({
      wokenBy: ownersWords,
      agentId,
      reason: 'message',
      conversationId: `${user}.1.2`,
      note: `was ${user}`,
    });
    wakes.wake({ wokenBy: ownersWords, agentId, reason: 'task', taskId: `${user}.1.3`, note: `was ${user}` });
  }
  restampIds(db, swap, new Map());
  expect(wakes.cancelKey('2.1.1', 'security:2.1.2:step')).toBe(true);
  wakes.wake({ wokenBy: ownersWords, agentId: '2.1.1', reason: 'message', conversationId: '2.1.2' });
  wakes.wake({ wokenBy: ownersWords, agentId: '2.1.1', reason: 'task', taskId: '2.1.3' });
  expect(wakes.list('2.1.1').map(({ note }) => note)).toEqual(['was 3', 'was 3']);
  expect(wakes.list('3.1.1').map(({ note }) => note)).toEqual(['was 2', 'was 2', 'was 2']);
});

test('a client that was away over several moves learns what its ids have become', () => {
  const db = company(2, 3);
  restampIds(db, swap, new Map());
  const after = idMoves(db).at(-1)!.id;
  restampIds(db, new Map([[2, 5]]), new Map([[1, 4]]));
  const moves: IdMove[] = JSON.parse(JSON.stringify(idMoves(db)));
  const become = (since: string) => ['2.1.1', '3.1.1', '4.2.1', 'ag_mia'].map(movedSince(moves, since)!);
  expect(become('')).toEqual(['3.4.1', '5.4.1', '4.2.1', 'ag_mia']);
  expect(become(after)).toEqual(['5.4.1', '3.4.1', '4.2.1', 'ag_mia']);
  expect(movedSince(moves.slice(1), '')).toBeUndefined();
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

test('in what an agent is told, an id follows wherever it stands', () => {
  const db = databaseAt();
  const told = (chat: string, sealed?: string) => ({
    text: `[${chat} "Launch" · Dana #12] Write to ${chat}.\n${chat}: <chat to="${chat}">Hi, left-pad@2.1.1 v2.1.1</chat>`,
    kept: sealed && { thought: `I tell ${sealed}` },
  });
  const wordings = (chat: string, sealed?: string) => ({ a: told(chat, sealed), b: told(chat, '4.1.1') });
  insertRows(db, 'conversations', { id: '2.1.1' });
  for (const [key, value] of Object.entries(wordings('2.1.1', '2.1.1')))
    insertRows(db, 'kv', { ns: 'context-wording', key, value });
  db.exec('PRAGMA foreign_keys = OFF');
  const notes = [
    ['wakes', 'note'],
    ['splits', 'brief'],
    ['context_items', 'title'],
    ['context_items', 'condensed'],
  ] as const;
  for (const [n, [table, column]] of notes.entries())
    insertRows(db, table, {
      [column]: 'I look into 2.1.1 (task 2.1.1).',
      ...(table === 'context_items' && { order: n, item_id: column }),
    });
  const plan = { note: 'I report to 2.1.1.' };
  insertRows(db, 'schedules', { id: 'plan', owner_id: 'ag_mia', title: 'Report to 2.1.1', payload: plan });
  insertRows(db, 'schedules', {
    id: 'own',
    owner_id: 'human',
    title: 'Release 2.1.1',
    payload: { body: 'Is 2.1.1 out?' },
  });
  const asked = {
    title: 'Tell 2.1.1',
    notes: 'In 2.1.1',
    done_when: '2.1.1 knows',
    ledger: { facts: ['Asked in 2.1.1.'] },
  };
  insertRows(db, 'tasks', { id: 'given', assignee_kind: 'agent', ...asked });
  insertRows(db, 'messages', { id: 'said', conversation_id: '2.1.1', body: 'see 2.1.1' });
  insertRows(db, 'engine_sessions', { agent_id: 'ag_mia', session_ref: 'has read 2.1.1' });
  restampIds(db, swap, new Map());

  expect(lookUp(db, "SELECT key, value FROM kv WHERE ns = 'context-wording'")).toEqual(
    JSON.parse(JSON.stringify(wordings('3.1.1'))),
  );
  for (const [table, column] of notes)
    expect(db.all(`SELECT ${column} AS note FROM ${table} WHERE ${column} <> ''`), `${table}.${column}`).toEqual([
      { note: 'I look into 3.1.1 (task 3.1.1).' },
    ]);
  expect(lookUp(db, 'SELECT id, title, payload FROM schedules')).toEqual({
    plan: ['Report to 3.1.1', { note: 'I report to 3.1.1.' }],
    own: ['Release 2.1.1', { body: 'Is 2.1.1 out?' }],
  });
  expect(lookUp(db, 'SELECT id, title, notes, done_when, ledger FROM tasks')).toEqual({
    given: ['Tell 3.1.1', 'In 3.1.1', '3.1.1 knows', { facts: ['Asked in 3.1.1.'] }],
  });
  expect(lookUp(db, 'SELECT conversation_id, body FROM messages')).toEqual({ '3.1.1': 'see 2.1.1' });
  expect(db.all('SELECT * FROM engine_sessions')).toEqual([]);
});

test('what agents did follows afterwards in pieces, the newest first, and after a cut goes on where it was', () => {
  const db = company(2, 3);
  insertRows(db, 'runs', { id: 'run' });
  const step = (n: number, chat: string) => ({ args: { chat, n }, output: `see ${chat}` });
  const steps = Array.from({ length: 250 }, (_, n) => step(n, n % 2 ? '2.1.2' : '3.1.2'));
  db.tx(() => {
    for (const [n, data] of steps.entries()) insertRows(db, 'run_items', { id: `ri${n}`, run_id: 'run', seq: n, data });
  });
  restampIds(db, swap, new Map());
  const read = () =>
    db.all('SELECT data FROM run_items ORDER BY seq').map(({ data }) => JSON.parse(String(data)).args.chat);
  const [before, after] = [steps, steps.map(({ args }) => step(args.n, args.n % 2 ? '3.1.2' : '2.1.2'))].map((all) =>
    all.map(({ args }) => args.chat),
  );
  expect(read()).toEqual(before);
  expect(new JournalMoves(db).follow(0)).toBe(true);
  expect(read()).toEqual([...before!.slice(0, 150), ...after!.slice(150)]);
  new JournalMoves(db).followAll();
  expect([read(), new JournalMoves(db).follow(0)]).toEqual([after, false]);

  // Before ids move again, those of the last time have to be in their places.
  restampIds(db, swap, new Map());
  restampIds(db, swap, new Map());
  new JournalMoves(db).followAll();
  expect(read()).toEqual(after);
});

describe('what is named after ids outside the database', () => {
  const ids: [string, string][] = [
    ['2.1.1', '3.1.1'],
    ['3.1.1', '2.1.1'],
    ['4.1.1', '5.1.1'],
    ['4.1.2', '5.1.2'],
  ];
  const parents = [
    'agents',
    'workspace/agents',
    'memory/agents',
    'memory/branches',
    'memory/chats',
    'browser-profiles',
  ];
  const tabs = (mia: string, tom: string) => ({
    [`agent:${mia}`]: { by: tom },
    [`chat:${tom}`]: { id: `notes:${tom}` },
  });

  /** Its lines say who may hear of it. */
  const note = (first: string, second: string) =>
    `---\ntitle: Version 2.1.1\nsource: "chat:${first}|message:${second}|message:${first}"\n---\n\nsource: chat:2.1.1\n`;

  function company() {
    const data = tempFolder();
    const owners = { '2.1.1': 'Mia', '3.1.1': 'Tom', '4.1.1': 'Eva', '5.1.1': 'stays', '4.1.2': 'Ben' };
    for (const parent of parents) {
      for (const [id, name] of Object.entries(owners)) mkdirSync(join(data, parent, id, name), { recursive: true });
    }
    writeFileSync(join(data, 'side-tabs.json'), JSON.stringify(tabs('2.1.1', '3.1.1')));
    writeFiles(data, {
      'connectors/mail.json': JSON.stringify({ inbox: { agent: '2.1.1' } }),
      'connectors/mcp.json': JSON.stringify({ args: ['/w/agents/2.1.1/rates.js', 'rates:2.1.1', '2.1.1'] }),
      'agents/2.1.1/agent.json': JSON.stringify({ home: '/w/agents/2.1.1/site' }),
      'agents/3.1.1/agent.json': JSON.stringify({ home: '/w/agents/3.1.1/shop' }),
      'memory/agents/2.1.1/Mia/note.md': note('2.1.1', '3.1.1'),
    });
    const db = databaseAt();
    const kv = new KvStore(db);
    keepOldNote({ kv }, note('2.1.1', '3.1.1'), 0);
    noteMovedIds(db, ids, 0);
    const found = (parent: string) =>
      Object.fromEntries(readdirSync(join(data, parent)).map((id) => [id, readdirSync(join(data, parent, id))[0]]));
    const follow = () => followMovedIds(db, { data, workspace: join(data, 'workspace') }, memoryLog());
    return { data, follow, found, kv };
  }

  const followed = { '2.1.1': 'Tom', '3.1.1': 'Mia', '4.1.1': 'Eva', '5.1.1': 'stays', '5.1.2': 'Ben' };

  test('follows, also in a swap, but never over a folder that stays', () => {
    const { data, follow, found, kv } = company();
    for (const _ of ['once', 'again']) follow();
    expect(parents.map(found)).toEqual(parents.map(() => followed));
    const read = (file: string) => JSON.parse(readFileSync(join(data, file), 'utf8'));
    expect(read('side-tabs.json')).toEqual(tabs('3.1.1', '2.1.1'));
    expect(read('connectors/mail.json')).toEqual({ inbox: { agent: '3.1.1' } });
    expect(read('connectors/mcp.json')).toEqual({ args: ['/w/agents/3.1.1/rates.js', 'rates:2.1.1', '2.1.1'] });
    expect(read('agents/3.1.1/agent.json')).toEqual({ home: '/w/agents/3.1.1/site' });
    expect(read('agents/2.1.1/agent.json')).toEqual({ home: '/w/agents/2.1.1/shop' });
    expect(readFileSync(join(data, 'memory/agents/3.1.1/Mia/note.md'), 'utf8')).toBe(note('3.1.1', '2.1.1'));
    expect(isOldNote({ kv }, sealFor(note('3.1.1', '2.1.1')))).toBe(true);
  });

  test('follows at the next start when it was cut off', () => {
    const { data, follow, found } = company();
    renameSync(join(data, 'agents/2.1.1'), join(data, 'agents/3.1.1.moving'));
    follow();
    expect(found('agents')).toEqual(followed);
  });
});
