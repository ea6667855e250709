import { expect, test } from 'vitest';
import { databaseAt } from '../../../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../../../tests/support/insert-rows.ts';
import { migrateSchema } from '../../migrate-schema.ts';

test('attachments, route keys, template efforts and token counts are converted; unreadable JSON stops nothing', () => {
  const db = databaseAt(91);
  insertRows(db, 'tasks', { id: 'with' }, { id: 'odd' }, { id: 'torn' });
  const post = (key: string, value: object | string) => ({ ns: 'task_quick_post', key, value });
  insertRows(
    db,
    'kv',
    post('with', { attachments: [{ fileId: 'f' }] }),
    post('odd', { attachments: 1 }),
    post('torn', '{'),
  );
  const route = (key: string, updated_at: number) => ({ ns: 'next_route_task', key, value: key, updated_at });
  insertRows(db, 'kv', route('a:x:t', 2), route('a:y:t', 1), route('b:t', 9), route('b:x:t', 1), route('c:x:t:u', 1));
  insertRows(
    db,
    'agents',
    { id: 'default', template: 'writer', model_policy: { effort: 'high', pin: 'm' } },
    { id: 'chosen', template: 'writer', model_policy: { effort: 'medium' } },
    { id: 'torn', template: 'writer', model_policy: '{' },
  );
  insertRows(db, 'context_items', { item_id: 'i', tokens: 5 });
  migrateSchema(db);

  expect(lookUp(db, 'SELECT id, files FROM tasks')).toEqual({ with: [{ fileId: 'f' }], odd: [], torn: [] });
  expect(lookUp(db, 'SELECT key, value FROM kv')).toEqual({
    'a:t': 'a:x:t',
    'b:t': 'b:t',
    'c:t:u': 'c:x:t:u',
    converted: '3',
  });
  expect(lookUp(db, 'SELECT id, model_policy FROM agents')).toEqual({
    default: { pin: 'm' },
    chosen: { effort: 'medium' },
    torn: '{',
  });
  expect(lookUp(db, 'SELECT item_id, tokens FROM context_items')).toEqual({ i: 8 });
});

test('the former task states become open, waiting, done and dropped', () => {
  const plain = { why: 'Waiting', since: 7 };
  const cases: [
    status: string,
    assignee: string,
    before: object | string | null,
    now: string,
    record: object | null,
  ][] = [
    ['working', 'agent', null, 'open', null],
    ['cancelled', 'agent', { kind: 'human' }, 'dropped', null],
    ['done', 'agent', { kind: 'human' }, 'done', null],
    ['needs_you', 'human', null, 'open', null],
    ['needs_you', 'agent', null, 'waiting', { on: 'who', who: 'human', why: 'Needs you', since: 7 }],
    ['blocked', 'agent', '{', 'waiting', { on: 'outside', ...plain }],
    [
      'blocked',
      'agent',
      { kind: 'task', id: 'a', ids: ['b', 'a'] },
      'waiting',
      { on: 'task', ids: ['b', 'a'], ...plain },
    ],
    ['waiting', 'agent', { kind: 'agent' }, 'waiting', { on: 'who', ...plain }],
    [
      'waiting',
      'agent',
      { kind: 'time', reason: 'Mail', since: 1, until: 2 },
      'waiting',
      { on: 'outside', why: 'Mail', since: 1, until: 2 },
    ],
    ['waiting', 'agent', { on: 'task', why: 'New' }, 'waiting', { on: 'task', why: 'New' }],
    [
      'open',
      'agent',
      { reason: 'Paused by you' },
      'waiting',
      { on: 'who', who: 'human', why: 'Paused by you', since: 7 },
    ],
  ];
  const db = databaseAt(101);
  cases.forEach(([status, assignee_kind, waiting_on], index) => {
    insertRows(db, 'tasks', { id: `t${index}`, status, assignee_kind, waiting_on, updated_at: 7 });
  });
  migrateSchema(db, { until: 102 });
  expect(Object.values(lookUp(db, 'SELECT id, status, waiting_on FROM tasks'))).toEqual(
    cases.map((row) => row.slice(3)),
  );
});
