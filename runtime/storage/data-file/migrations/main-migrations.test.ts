import { expect, test } from 'vitest';
import type { Row } from '../../../../common/columns.ts';
import { databaseAt } from '../../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../../tests/support/insert-rows.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';
import { migrateSchema } from '../migrate-schema.ts';

test('task cards leave their chats, and threads become sub-chats', () => {
  const db = databaseAt(116);
  const thread = (id: string, parentId: string) => ({ id, settings: { parentId, anchorId: 'm' } });
  insertRows(db, 'conversations', { id: 'top', title: ' Sales ', space_id: 'sp' }, { id: 'torn', settings: '{' });
  insertRows(db, 'conversations', thread('one', 'top'), thread('two', 'one'), thread('lost', 'gone'));
  insertRows(db, 'messages', { id: 'card', conversation_id: 'top', kind: 'task' });
  insertRows(db, 'messages', { id: 'line', conversation_id: 'top', seq: 1 });
  insertRows(
    db,
    'tasks',
    { id: 'card', conversation_id: 'top', message_id: 'card', ledger: { givenIn: 'top', facts: [] } },
    { id: 'bare', conversation_id: 'torn', ledger: '{' },
    { id: 'asked', conversation_id: 'top', message_id: 'line', space_id: 'own' },
  );
  migrateSchema(db);

  expect(
    lookUp(db, 'SELECT id, conversation_id, message_id, space_id, source, source_label, ledger FROM tasks'),
  ).toEqual({
    card: [null, null, 'sp', 'chat:top', 'Chat "Sales"', { facts: [] }],
    bare: [null, null, null, 'chat:torn', 'Chat', '{'],
    asked: ['top', 'line', 'own', null, null, {}],
  });
  expect(lookUp(db, 'SELECT id, settings FROM conversations')).toEqual({
    top: {},
    torn: '{',
    one: { parentId: 'top' },
    two: { parentId: 'top' },
    lost: {},
  });
});

test.each([
  ['up to the stored horizon', 500, 500],
  ['up to now without one', undefined, expect.closeTo(Date.now(), -7)],
])('pauses get their own form, and the owner’s to-dos count as rung %s', (_, horizon, ringedAt) => {
  const db = databaseAt(117);
  if (horizon) insertRows(db, 'kv', { ns: 'tasks', key: 'ringsTo', value: String(horizon) });
  const todo = { assignee_kind: 'human', at: 500 };
  insertRows(
    db,
    'tasks',
    { id: 'rung', ...todo },
    { id: 'rung later', ...todo, ledger: { ringedAt: 9e12 } },
    { id: 'ahead', ...todo, at: 9e12 },
    { id: 'paused', at: 1, status: 'waiting', waiting_on: { on: 'who', why: 'Paused by you', since: 3 } },
    { id: 'torn', status: 'waiting', waiting_on: '{' },
  );
  migrateSchema(db);

  expect(lookUp(db, 'SELECT id, ledger, waiting_on FROM tasks')).toEqual({
    rung: [{ ringedAt }, null],
    'rung later': [{ ringedAt: 9e12 }, null],
    ahead: [{}, null],
    paused: [{}, { on: 'paused', why: 'Paused', since: 3 }],
    torn: [{}, '{'],
  });
  expect(db.all('SELECT * FROM kv')).toEqual([]);
});

test('everybody gets a number, and every live token a device of its person', () => {
  const db = databaseAt(119);
  insertRows(db, 'people', { id: 'per_ann', created_at: 20 });
  insertRows(db, 'agents', { id: 'ag_old', created_at: 10 });
  insertRows(db, 'devices', { id: 'pc', kind: 'pc', self: 1 }, { id: 'phone', kind: 'phone', allow: { wake: true } });
  const anns = { kind: 'person', scope: { personId: 'per_ann' } };
  insertRows(
    db,
    'tokens',
    { id: 'a', hash: 'a', device_id: 'phone', ...anns },
    { id: 'b', hash: 'b', device_id: 'laptop', name: 'Laptop', created_at: 1, ...anns },
    { id: 'c', hash: 'c', device_id: 'tab', kind: 'device', created_at: 2 },
    { id: 'd', hash: 'd', device_id: 'sold', kind: 'device', revoked_at: 3 },
  );
  migrateSchema(db);

  expect(lookUp(db, 'SELECT ref, n FROM users')).toEqual({ human: 1, ag_old: 2, per_ann: 3 });
  expect(lookUp(db, 'SELECT id, n, user_n, name, allow FROM devices')).toEqual({
    pc: [1, 1, '', {}],
    phone: [2, 3, '', { wake: true, personId: 'per_ann' }],
    laptop: [3, 3, 'Laptop', { personId: 'per_ann' }],
    tab: [4, 1, 'Browser', {}],
  });
});

test('only the state of former features is deleted', () => {
  const db = databaseAt(122);
  const gone = ['sync a', 'sync.sent a', 'sync.roster subs', 'sync.ledger.owed a', 'sync.settled a', 'library voter'];
  const kept = ['library cache', 'sync.roster peers', 'sync.sent tasks/a'];
  for (const [ns = '', key = ''] of [...gone, ...kept].map((row) => row.split(' '))) insertRows(db, 'kv', { ns, key });
  insertRows(db, 'wakes', { id: 'gone', source: 'not-done' }, { id: 'kept' });
  insertRows(db, 'sync_seen', { device: -1 }, { device: 2 });
  migrateSchema(db);

  const left =
    "SELECT ns || ' ' || key AS row FROM kv UNION ALL SELECT id FROM wakes UNION ALL SELECT device FROM sync_seen";
  expect(db.all(left).map(({ row }) => row)).toEqual([...kept, 'kept', 2]);
});

test('the owner’s to-dos lose the owner’s id without looking changed to other PCs', () => {
  const db = databaseAt(130);
  const hashOf = (id: string) =>
    canonicalHash({
      ...db.get<object>('SELECT * FROM tasks WHERE id = ?', [id]),
      updated_at: undefined,
      client_id: undefined,
    });
  const todo = (id: string, assignee_id: string) => ({ id, assignee_kind: 'human', assignee_id });
  insertRows(db, 'tasks', todo('synced', 'human'), todo('unsent', 'human'), todo('anns', 'per_ann'));
  insertRows(db, 'sync_units', { kind: 'tasks', key: 'synced', h: hashOf('synced') });
  insertRows(db, 'sync_units', { kind: 'tasks', key: 'unsent', h: 'older' });
  // A column that comes later would change the print, too.
  migrateSchema(db, { until: 131 });

  expect(lookUp(db, 'SELECT id, assignee_id FROM tasks')).toEqual({ synced: null, unsent: null, anns: 'per_ann' });
  expect(lookUp(db, 'SELECT key, h FROM sync_units')).toEqual({ synced: hashOf('synced'), unsent: 'older' });
});

test('a planned message keeps the ids of those whom it names', () => {
  const db = databaseAt(148);
  const gone = ['archived', 'left', 'elsewhere'].map((id) => ({
    id,
    name: 'Ida',
    archived_at: id === 'archived' ? 1 : null,
  }));
  insertRows(
    db,
    'agents',
    ...gone,
    { id: 'ida', name: 'Ida Old' },
    { id: 'new', name: 'Ida' },
    { id: 'theo', name: 'Théo' },
  );
  insertRows(db, 'people', { id: 'per_ann', name: 'Ann' });
  insertRows(db, 'conversations', { id: 'room' });
  for (const member_id of ['archived', 'left', 'ida', 'new', 'per_ann'])
    insertRows(db, 'members', { conversation_id: 'room', member_id, left_at: member_id === 'left' ? 1 : null });
  const plan = (id: string, payload: object, more: object = {}) =>
    insertRows(db, 'schedules', { id, kind: 'message', active: 1, conversation_id: 'room', payload, ...more });
  plan('by page', { body: '@Ida and @Ann', mentions: ['ida'] });
  plan('by agent', { body: '@Ida', silent: true });
  plan('to come', { body: '@theo: welcome' }, { owner_id: 'human' });
  plan('sent', { body: '@Ida' }, { active: 0 });
  const hash = () => {
    const { next_at, last_at, runs, lease, ...state } = db.get<Row>("SELECT * FROM schedules WHERE id = 'by agent'")!;
    return canonicalHash(state);
  };
  insertRows(db, 'sync_units', { kind: 'schedules', key: 'by agent', h: hash() });
  migrateSchema(db, { until: 149 });

  expect(lookUp(db, 'SELECT id, payload FROM schedules')).toEqual({
    'by page': { body: '@Ida and @Ann', mentions: ['ida', 'per_ann'] },
    'by agent': { body: '@Ida', silent: true, mentions: ['new'] },
    'to come': { body: '@theo: welcome', mentions: ['theo'] },
    sent: { body: '@Ida' },
  });
  expect(lookUp(db, 'SELECT key, h FROM sync_units')).toEqual({ 'by agent': hash() });
});

test('a change that no other PC had heard of before the update keeps its time', () => {
  const db = databaseAt(139);
  const print = (at: number, h: string) => ({ at, h });
  insertRows(db, 'tasks', { id: 'ship', title: 'Ship it', notes: 'By train' });
  insertRows(db, 'tasks', { id: 'pack', title: 'Pack', done_when: 'It left' });
  insertRows(db, 'people', { id: 'ann', name: 'Anna' });
  for (const [c, [kind, key]] of [
    ['tasks', 'ship'] as const,
    ['tasks', 'pack'] as const,
    ['people', 'ann'] as const,
  ].entries()) {
    insertRows(db, 'sync_units', { kind, key, v: `1.1.${c}`, src: '1.1', c, at: 500, h: '' });
    insertRows(db, 'sync_marks', { kind, key, at: 900 });
  }
  const noted = {
    'tasks/ship': { title: print(500, 'Ship'), notes: print(-3, 'By train') },
    'tasks/pack': { title: print(500, 'Pack') },
  };
  for (const [key, value] of Object.entries(noted))
    insertRows(db, 'kv', { ns: 'sync.row-times', key, value: JSON.stringify(value) });
  migrateSchema(db);
  expect(lookUp(db, "SELECT key, value FROM kv WHERE ns GLOB 'sync.*'")).toEqual({
    'tasks/ship': { '': 500, title: 900, notes: 0 },
    // It was none of the parts that were told apart before.
    'tasks/pack': { '': 900, title: 500 },
    'people/ann': { '': 900 },
  });
});

test('a member’s devices that were in use stay the member’s', () => {
  const db = databaseAt(140);
  const device = { kind: 'pc', user_n: 3, last_seen_at: 5 };
  insertRows(
    db,
    'devices',
    { ...device, id: 'this PC', self: 1, public_key: 'this', n: 1 },
    { ...device, id: 'laptop', public_key: 'laptop', n: 2 },
    { ...device, id: 'phone', kind: 'phone', public_key: 'phone', n: 3 },
    { ...device, id: 'never met', public_key: 'new', n: 4, last_seen_at: null },
    { ...device, id: 'sold', public_key: 'sold', n: 5, revoked_at: 6 },
    { ...device, id: 'the owner’s', public_key: 'home', n: 6, user_n: 1, allow: { joinedAs: 'employee' } },
  );
  migrateSchema(db);
  expect(db.all('SELECT ns, key, value FROM kv')).toEqual([
    { ns: 'numbers', key: 'claimed', value: '["laptop","phone"]' },
  ]);
});

test('who came back to a chat has their former times there beside their place in it', () => {
  const db = databaseAt(145);
  const stays = {
    ann: [
      [5, 10],
      [20, 30],
    ],
  };
  insertRows(db, 'conversations', { id: 'top', settings: { stays, history: 'join' } }, { id: 'torn', settings: '{' });
  const member = { conversation_id: 'top', kind: 'human', joined_at: 40 };
  insertRows(db, 'members', { ...member, member_id: 'ann' }, { ...member, member_id: 'bob' });
  insertRows(db, 'members', { ...member, member_id: 'cem', conversation_id: 'torn' });
  migrateSchema(db);
  expect(lookUp(db, 'SELECT member_id, moves FROM members')).toEqual({ ann: [5, -10, 20, -30], bob: null, cem: null });
  expect(lookUp(db, 'SELECT id, settings FROM conversations')).toEqual({ top: { history: 'join' }, torn: '{' });
});
