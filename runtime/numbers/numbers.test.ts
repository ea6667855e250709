import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId, isId, newId } from '../../common/ids.ts';
import { databaseAt } from '../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../tests/support/insert-rows.ts';
import { numberedPc, testDevice } from '../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testServices } from '../../tests/support/test-services.ts';
import { currentSchema } from '../storage/data-file/schema-version.ts';
import { giveNumbers } from '../storage/numbers/give-numbers.ts';
import { countOn } from '../storage/numbers/given-before.ts';
import { userRows } from '../storage/numbers/user-rows.ts';
import { ensureUserNumber } from './ensure-user-number.ts';
import { legendOf } from './legend.ts';
import { putUser } from './merge/put-entry.ts';
import { copyPeople, takeNumbers } from './merge/take-numbers.ts';
import { newRecordId } from './new-record-id.ts';

test('a new company makes stamps from its first start, and knows its owner by the profile name', async () => {
  const { db, numbers, settings } = await testServices();
  settings.update({ profile: { name: 'Rita' } });
  expect([newRecordId(db, 'ch', 0, 'human'), numbers.user(1)?.name]).toEqual(['1.1.1', 'Rita']);
});

test('stamps count per owner and never fall behind one that came back from a peer', () => {
  const { db, numbers, hire } = numberedPc('home');
  const agent = hire('Mia', 1);
  const ids = [agent, 'stranger', undefined].map((owner) => newRecordId(db, 'task', 0, owner));
  expect([agent, ...ids]).toEqual(['1.1.1', '2.1.1', '1.1.2', '1.1.3']);

  for (const stamp of ['1.1.90', '1.1.50', '1.4.500']) numbers.atLeast(stamp);
  expect([numbers.counter(), numbers.next(), numbers.next(2)]).toEqual([90, '1.1.91', '2.1.2']);
});

test('without numbers a record still gets an id', () => {
  const { db, numbers } = numberedPc('home');
  db.exec('UPDATE devices SET n = NULL');
  expect([db, databaseAt()].map((without) => isId(newRecordId(without, 'task', 0), 'task'))).toEqual([true, true]);
  expect(() => numbers.next()).toThrow('This device has no number yet.');
});

test('a number is announced only when it is there for good', () => {
  const { db, announced } = numberedPc('home');
  const undone = () => {
    ensureUserNumber(db, 'per_gone', 'human', 1);
    throw new Error('undone');
  };
  expect(() => db.tx(undone)).toThrow();
  expect([1, 2].map(() => ensureUserNumber(db, 'per_ann', 'human', 1))).toEqual([2, 2]);
  expect(announced).toEqual(['users 2']);
});

test('after a restore, nobody new gets the number of somebody whom other PCs still know', () => {
  const file = join(tempFolder(), 'replaced.db');
  const [replaced, restored] = [numberedPc('home', 0, databaseAt(currentSchema, file)), numberedPc('home')];
  for (const name of ['Mia', 'Tom']) replaced.hire(name, 1);
  restored.hire('Mia', 1);
  countOn(restored.db, file, 0);
  expect(restored.numbers.userOf(restored.hire('Eva', 2))?.n).toBe(4);
});

test('devices are numbered PCs first, by the time in their ids, and never with a removed one’s number', () => {
  const db = databaseAt();
  const now = Date.UTC(2026, 0, 1);
  const pc = (name: string, made: number, cells = {}) => ({ id: newId('dev', made), name, kind: 'pc', ...cells });
  insertRows(
    db,
    'devices',
    { id: 'phone', name: 'phone', kind: 'phone', paired_at: 1 },
    pc('this', now - 1000, { self: 1 }),
    pc('elder', now - 2000, { paired_at: now }),
    pc('wrong clock', 5, { paired_at: now, allow: '{' }),
    pc('removed', now, { n: 1, revoked_at: 1 }),
    pc('employer', now, { allow: { joinedAs: 'employee' } }),
  );
  expect(giveNumbers(db, now)).toMatchObject({ users: 0, devices: 4 });
  expect(lookUp(db, 'SELECT name, n FROM devices')).toEqual({
    removed: 1,
    elder: 2,
    this: 3,
    'wrong clock': 4,
    phone: 5,
    employer: null,
  });
});

test('the lists and the legend describe users by their records, else by what a peer said', () => {
  const { db, numbers, devices } = numberedPc('home');
  insertRows(db, 'people', { id: 'per_ann', name: 'Ann', title: 'Sales', scopes: { role: 'ceo' }, created_at: 1 });
  insertRows(db, 'agents', { id: 'ag_mia', name: 'Mia', role: 'Writer', person_manager_id: 'per_ann', created_at: 2 });
  insertRows(db, 'agents', { id: 'ag_old', name: 'Old', created_at: 3, archived_at: 4 });
  insertRows(db, 'users', { n: 2, ref: 'per_far', facts: { name: 'Far' } }, { n: 3, ref: 'deleted' });
  expect(numbers.users().map(({ n, name, role, status, manager }) => [n, name, role, status, manager])).toEqual([
    [1, 'Owner of home', 'ceo', 'active', undefined],
    [2, 'Far', 'member', 'active', undefined],
    [3, 'deleted', 'member', 'removed', undefined],
    [4, 'Ann', 'ceo', 'active', 1],
    [5, 'Mia', 'member', 'active', 4],
    [6, 'Old', 'member', 'archived', 1],
  ]);

  numbers.setCommOnly(devices.upsert(testDevice('Tab', { kind: 'browser', personId: 'per_ann' })).n!, true);
  const legend = () => legendOf({ users: numbers.users(), devices: numbers.devices() }, numbers.self()?.device);
  expect(legend().split('\n')).toEqual([
    'Users: 1 Owner of home (CEO) · 2 Far · 4 Ann (CEO, Sales) · 5 Mia (AI, Writer)',
    'Devices: 1 home (this device) · 2 Tab (web, of Ann, communication only)',
  ]);

  for (let n = 10; n < 26; n++) insertRows(db, 'agents', { id: `ag_${n}`, name: `A${n}` });
  expect(legend()).toContain(' · 18 A21 (AI) · +4 more (people.list, agents.list)\n');
});

test('a PC that does not know the owner’s name yet takes it from no other', () => {
  const { db, numbers } = numberedPc('Ann’s');
  const { n, ref, kind, addedAt } = numbers.userOf(humanId)!;
  const entry = (name: string) => ({ n, ref, kind, addedAt, name, role: 'ceo' as const, status: 'active' as const });
  const nameNow = () => userRows(db).find((user) => user.n === n)?.facts?.name;
  const devices = numbers.devices();
  putUser(db, entry('Dana'));
  putUser(db, entry('CEO'));
  expect([nameNow(), copyPeople(db, { users: [entry('CEO')], devices })]).toEqual(['Dana', []]);
  copyPeople(db, { users: [entry('Dana Wolf')], devices });
  expect(nameNow()).toBe('Dana Wolf');
});

test('an older version, which doesn’t say since when somebody leads, takes that from no PC which knows it', () => {
  const { db } = numberedPc('Bob’s');
  const ann = { n: 4, ref: 'per_ann', kind: 'human', addedAt: 1, name: 'Ann', status: 'active' } as const;
  const since = (told: { role: 'ceo' | 'member'; roleSince?: number }) => {
    putUser(db, { ...ann, ...told });
    return userRows(db).find(({ ref }) => ref === ann.ref)?.facts?.roleSince;
  };
  expect([since({ role: 'ceo', roleSince: 7 }), since({ role: 'ceo' })]).toEqual([7, 7]);
  // Made one anew, they lead since another time.
  expect([since({ role: 'member' }), since({ role: 'ceo' })]).toEqual([undefined, undefined]);
});

test('what the company says of its people and agents is taken over once, whatever it is', () => {
  const { db, numbers, hire } = numberedPc('Ann’s');
  hire('Mia', 1);
  const lists = numbers.lists();
  const follow = () => takeNumbers(db, lists, { mayMoveIds: false, follows: true }).copied?.users;
  const ben = {
    n: 9,
    ref: 'per_ben',
    kind: 'human',
    addedAt: 1,
    name: 'Ben',
    role: 'member',
    status: 'active',
  } as const;
  lists.users.push(ben);
  follow();
  const news = [{ name: 'Benno' }, { role: 'ceo' }, { title: 'Sales' }, { status: 'removed' }] as const;
  for (const fact of news) {
    lists.users = lists.users.map((user) => (user.n === ben.n ? { ...user, ...fact } : user));
    expect([follow(), follow()], JSON.stringify(fact)).toEqual([[ben.n], []]);
    expect(numbers.user(ben.n)).toMatchObject(fact);
  }
  // As an agent is told of to those who may not know it.
  lists.users = lists.users.map((user) => (user.kind === 'ai' ? { ...user, name: '' } : user));
  expect(follow()).toEqual([]);
});
