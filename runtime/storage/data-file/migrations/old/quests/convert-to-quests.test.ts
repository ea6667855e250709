import { expect, test } from 'vitest';
import { databaseAt } from '../../../../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../../../../tests/support/insert-rows.ts';
import { migrateSchema } from '../../../migrate-schema.ts';
import { routineWhen } from './routine-when.ts';

test('a tree becomes one quest with its steps, and prepared notes move into the notes and the index', () => {
  const db = databaseAt(109);
  insertRows(db, 'agents', { id: 'ag', name: 'Mia' });
  const links = [{ url: 'https://a.test', label: 'Form' }, { url: 'https://b.test' }, { label: 'No address' }];
  insertRows(
    db,
    'tasks',
    { rowid: 40, id: 'root', notes: 'Old \n', prep: { note: 'Größe prüfen', by: 'ag', links } },
    { id: 'child', parent_id: 'root', prep: { note: 'Ready' }, ledger: { stalls: 2, facts: [] } },
    { id: 'grandchild', parent_id: 'child', prep: { note: ' ' } },
    { id: 'alone' },
  );
  insertRows(
    db,
    'tasks_fts',
    { rowid: 40, task_id: 'root', text: 'old' },
    { rowid: 43, task_id: 'alone', text: 'old' },
  );
  migrateSchema(db);

  const prepared = 'Old\n\nPrepared by Mia: Größe prüfen\n- [Form](https://a.test)\n- [https://b.test](https://b.test)';
  expect(lookUp(db, 'SELECT id, kind, parent_id, notes, ledger FROM tasks')).toEqual({
    root: ['quest', null, prepared, {}],
    child: ['todo', 'root', 'Prepared by an agent: Ready', { facts: [] }],
    grandchild: ['todo', 'root', '', {}],
    alone: ['todo', null, '', {}],
  });
  const found = (word: string) =>
    db.all('SELECT id FROM tasks WHERE rowid IN (SELECT rowid FROM tasks_fts(?))', [word]);
  expect([found('grosse'), found('old')]).toEqual([[{ id: 'root' }], [{ id: 'root' }, { id: 'alone' }]]);
});

test('a person’s to-do keeps the first time it had of snooze, due date, timer, calendar slot and window', () => {
  const db = databaseAt(109);
  const todo = (id: string, cells = {}) => ({ id, assignee_kind: 'human', window: { date: '2026-03-04' }, ...cells });
  const snoozed = { status: 'waiting', waiting_on: { on: 'outside', until: 1 }, due_at: 2 };
  insertRows(
    db,
    'tasks',
    todo('snoozed', snoozed),
    todo('due', { due_at: 2, estimate_min: 15 }),
    todo('timer'),
    todo('slot'),
    todo('day'),
    todo('hour', { window: { date: '2026-03-04', notBefore: '14:30' } }),
    { id: 'agents', assignee_kind: 'agent', estimate_min: 15, ...snoozed },
  );
  const timer = (id: string, task_id: string, cells = {}) => ({ id, kind: 'timer', task_id, next_at: 30, ...cells });
  insertRows(db, 'schedules', timer('a', 'due'), timer('b', 'timer'), timer('c', 'slot', { active: 0 }));
  insertRows(db, 'schedules', timer('d', 'timer', { next_at: null, spec: { at: 3 }, created_at: 1 }));
  const slot = (id: string, task_id: string | null) => ({ id, kind: 'event', task_id, start_at: 4, end_at: 100_004 });
  insertRows(db, 'calendar_events', slot('a', 'timer'), slot('b', 'slot'), slot('meeting', null));
  migrateSchema(db);

  expect(lookUp(db, 'SELECT id, status, waiting_on, "at", minutes FROM tasks')).toEqual({
    snoozed: ['open', null, 1, null],
    due: ['open', null, 2, 15],
    timer: ['open', null, 3, 2],
    slot: ['open', null, 4, 2],
    day: ['open', null, new Date(2026, 2, 4, 9).getTime(), null],
    hour: ['open', null, new Date(2026, 2, 4, 14, 30).getTime(), null],
    agents: ['waiting', { on: 'outside' }, null, null],
  });
  expect(db.all('SELECT id FROM calendar_events UNION ALL SELECT id FROM schedules')).toEqual([{ id: 'meeting' }]);
});

test('routines become posts and reminders, and long-finished schedules go, but no paused ones', () => {
  const db = databaseAt(109);
  const payload = { template: { title: ' Report ', notes: 'Sales' }, note: 'Keep it short' };
  const routine = { kind: 'routine', title: 'Routine', spec: { times: ['09:00'] }, payload };
  insertRows(
    db,
    'schedules',
    { ...routine, id: 'post', owner_id: 'human', conversation_id: 'c' },
    { ...routine, id: 'worded', owner_id: 'human', conversation_id: 'c', payload: { body: 'Hello' } },
    { ...routine, id: 'nowhere', owner_id: 'human' },
    { ...routine, id: 'reminder', owner_id: 'ag' },
    { ...routine, id: 'bare', owner_id: 'ag', payload: {} },
    { ...routine, id: 'paused', owner_id: 'ag', active: 0, payload: { pausedBy: 'human' } },
    { id: 'finished', kind: 'reminder', active: 0 },
    { id: 'just finished', kind: 'reminder', active: 0, last_at: Date.now() },
  );
  migrateSchema(db);

  expect(lookUp(db, 'SELECT id, kind, payload FROM schedules')).toEqual({
    post: ['message', { body: 'Report\nSales' }],
    worded: ['message', { body: 'Hello' }],
    reminder: ['reminder', { note: 'Every day at 09:00: Report – Sales – Keep it short' }],
    bare: ['reminder', { note: 'Every day at 09:00: Routine' }],
    paused: ['reminder', { note: 'Every day at 09:00: Routine', pausedBy: 'human' }],
    'just finished': ['reminder', {}],
  });
});

test.each([
  [{ times: ['08:00', '17:00'], days: [1, 0] }, 'day at 08:00, 17:00 (Monday, Sunday)'],
  [{ everyMs: 172_800_000 }, '2 day(s)'],
  [{ everyMs: 7_200_000 }, '2 h'],
  [{ everyMs: 5_400_000, days: [6] }, '90 min (Saturday)'],
  [{ cron: '5 9 * * *' }, 'day at 09:05'],
  [{ cron: '0 18 * * 1-5' }, 'weekday at 18:00'],
  [{ cron: '0 7 * * 7' }, 'Sunday at 07:00'],
  [{ cron: '0 7 1 * *' }, 'time of "0 7 1 * *"'],
  [{ at: 5 }, 'time it was set for'],
])('a routine of %j ran every %s', (timing, words) => {
  expect(routineWhen(timing)).toBe(words);
});
