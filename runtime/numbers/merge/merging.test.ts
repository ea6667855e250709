import { expect, test } from 'vitest';
import { insertRows, lookUp } from '../../../tests/support/insert-rows.ts';
import { type NumberedPc, numberedPc, testDevice } from '../../../tests/support/numbered-pc.ts';
import { ensureUserNumber } from '../ensure-user-number.ts';
import { newRecordId } from '../new-record-id.ts';
import { mergeNumbers } from './merge-numbers.ts';

const roster = ({ numbers }: NumberedPc) => ({
  users: numbers.lists().users.map(({ n, ref, name }) => (ref === 'human' ? `${n} human` : `${n} ${ref} ${name}`)),
  devices: numbers.lists().devices.map(({ n, ref, user }) => `${n} ${ref} of ${user}`),
});

const linkUp = (caller: NumberedPc, answerer: NumberedPc) =>
  caller.numbers.exchange(async (lists) => (await answerer.numbers.answer(lists)).ours);

const exchanges = {
  'at once': (a: NumberedPc, b: NumberedPc) => Promise.all([linkUp(a, b), linkUp(b, a)]),
  'as the first asks': linkUp,
  'as the second asks': (a: NumberedPc, b: NumberedPc) => linkUp(b, a),
};

// Each entry is a name, its number and when it was added.
test.each([
  ['the elder keeps a number that two claim', 'a1@1 x2@5', 'a1@1 y2@3', { a: 1, y: 2, x: 3 }],
  ['equal age goes by name', 'y1@1', 'x1@1', { x: 1, y: 2 }],
  ['a number of one’s own beats a lower one in dispute', 'a1@1 b2@2', 'a3@1 b1@2', { a: 3, b: 2 }],
  ['crossed numbers', 'a1@1 b2@2', 'b1@2 a2@1', { a: 1, b: 2 }],
])('%s, seen from either side', (_, first, second, expected) => {
  const list = (text: string) =>
    text.split(' ').map((entry) => ({ id: entry[0]!, n: Number(entry[1]), addedAt: Number(entry[3]) }));
  expect(Object.fromEntries(mergeNumbers(list(first), list(second)))).toEqual(expected);
  expect(Object.fromEntries(mergeNumbers(list(second), list(first)))).toEqual(expected);
});

test.each(Object.entries(exchanges))(
  'two PCs that numbered alone agree after exchanging lists %s',
  async (_, exchange) => {
    const [home, office] = [numberedPc('home', 1), numberedPc('office', 2)];
    expect([home.hire('Mia', 10), office.hire('Tom', 20)]).toEqual(['1.1.1', '1.1.1']);
    office.hire('Toms helper', 30, '1.1.1');
    office.devices.upsert(testDevice('phone', { kind: 'phone', pairedAt: 40 }));

    await exchange(home, office);
    const agreed = {
      users: ['1 human', '2 1.1.1 Mia', '3 4.3.1 Toms helper', '4 1.3.1 Tom'],
      devices: ['1 home of 1', '2 phone of 1', '3 office of 1'],
    };
    expect([roster(home), roster(office)]).toEqual([agreed, agreed]);
    expect(lookUp(office.db, 'SELECT id, created_by FROM agents')).toEqual({ '1.3.1': 'human', '4.3.1': '1.3.1' });
    expect(newRecordId(office.db, 'task', 0, '1.3.1')).toBe('4.3.2');
    expect(office.announced).toEqual(expect.arrayContaining(['users 4', 'devices 3']));

    const nothing = { users: [], devices: [], added: { users: 0, devices: [] }, restamped: 0, ids: [] };
    expect([await linkUp(home, office), await linkUp(office, home)]).toEqual([nothing, nothing]);
  },
);

test('two linked PCs that hire while apart keep every id', async () => {
  const [home, office, laptop] = [numberedPc('home', 1), numberedPc('office', 2), numberedPc('laptop', 3)];
  for (const pc of [home, office, laptop, home, office]) await linkUp(pc, pc === home ? office : home);
  for (const pc of [home, office, laptop])
    for (const n of [1, 2, 3]) pc.hire(`Agent ${n} of ${pc.announced.length}`, n);
  const moved = [await linkUp(home, office), await linkUp(laptop, home), await linkUp(office, laptop)];
  expect(moved.flatMap(({ ids, users }) => [...ids, ...users])).toEqual([]);
  expect(roster(home).users).toHaveLength(10);
  expect(roster(office)).toEqual(roster(home));
});

test('a PC that missed a merge knows an agent again under its new id', async () => {
  const [home, office, laptop] = [numberedPc('home', 1), numberedPc('office', 2), numberedPc('laptop', 3)];
  office.hire('Toms helper', 30, office.hire('Tom', 20));
  await exchanges['at once'](office, laptop);
  home.hire('Mia', 10);
  await exchanges['at once'](home, office);

  await exchanges['at once'](laptop, office);
  expect([roster(laptop), roster(office)]).toEqual([roster(home), roster(home)]);
  expect(roster(home).users).toHaveLength(4);
});

test('a device that was removed and paired again does not stop a merge', async () => {
  const [home, office] = [numberedPc('home', 1), numberedPc('office', 2)];
  home.devices.upsert(testDevice('phone', { id: 'first', pairedAt: 3 }));
  home.devices.patch('first', { revokedAt: 4 });
  home.devices.upsert(testDevice('phone', { id: 'second', pairedAt: 5 }));
  await linkUp(home, office);
  expect(roster(home).devices).toEqual(['1 home of 1', '2 first of 1', '3 second of 1', '4 office of 1']);
});

test('a PC that joins a company becomes its person’s, with its records and counters', async () => {
  const [company, anns] = [numberedPc('company', 1), numberedPc('anns', 2)];
  company.hire('Mia', 10);
  insertRows(company.db, 'people', { id: 'per_ann', name: 'Ann' });
  ensureUserNumber(company.db, 'per_ann', 'human', 20);
  company.devices.upsert(testDevice('anns', { personId: 'per_ann', pairedAt: 30 }));
  anns.devices.upsert(testDevice('company', { joinedAs: 'employee' }));
  insertRows(anns.db, 'tasks', { id: newRecordId(anns.db, 'task', 0, anns.hire('Tom', 5)), assignee_id: '1.1.1' });

  expect(await anns.numbers.join(company.numbers.lists(), { user: 3, device: 2 })).toMatchObject({
    users: [[2, 4]],
    devices: [[1, 2]],
    added: { users: 2, devices: [] },
  });
  expect(roster(anns)).toEqual({
    users: ['1 human', '2 1.1.1 Mia', '3 per_ann Owner of anns', '4 3.2.1 Tom'],
    devices: ['1 company of 1', '2 anns of 3'],
  });
  expect(lookUp(anns.db, 'SELECT id, assignee_id FROM tasks')).toEqual({ '4.2.1': '3.2.1' });
  expect([newRecordId(anns.db, 'ch', 0, 'human'), anns.numbers.user(1)?.name]).toEqual(['3.2.2', 'Owner of company']);
  expect(anns.numbers.device(2)).toMatchObject({ addedBy: 1, addedAt: 30 });
});

test('a PC joins a company that no longer lists the PC on which it began', async () => {
  const [company, laptop] = [numberedPc('company', 1), numberedPc('laptop', 2)];
  expect([company.hire('Mia', 10), laptop.hire('Tom', 5)]).toEqual(['1.1.1', '1.1.1']);
  for (const name of ['study', 'laptop']) company.devices.upsert(testDevice(name, { pairedAt: 20 }));
  const { users, devices } = company.numbers.lists();
  await laptop.numbers.join({ users, devices: devices.filter(({ n }) => n > 1) }, { user: 1, device: 3 });
  expect(roster(laptop).users).toEqual(['1 human', '2 1.1.1 Mia', '3 1.3.1 Tom']);
});

test('a synced entry changes nobody’s number: it waits until the PCs have exchanged their lists', () => {
  const { numbers, hire, announced, devices } = numberedPc('home');
  hire('Mia', 1);
  announced.length = 0;
  const ann = { n: 3, ref: 'per_ann', kind: 'human', name: 'Ann', role: 'member', status: 'active' } as const;
  const office = {
    n: 2,
    user: 3,
    kind: 'pc',
    name: 'Office',
    ref: 'office',
    key: 'b2ZmaWNl',
    commOnly: false,
  } as const;
  numbers.put({ list: 'users', entry: ann });
  numbers.put({ list: 'devices', entry: office });
  for (const n of [1, 2, 4]) expect(() => numbers.put({ list: 'users', entry: { ...ann, n } })).toThrow('differ yet');
  for (const n of [1, 4]) expect(() => numbers.put({ list: 'devices', entry: { ...office, n } })).toThrow('differ yet');
  expect(announced).toEqual(['users 3', 'devices 2']);

  numbers.put({ list: 'devices', entry: { ...office, removedAt: 9 } });
  numbers.put({ list: 'devices', entry: { ...office, name: 'Sold' } });
  expect(devices.get('office')).toMatchObject({ n: 2, user: 3, name: 'Sold', role: 'home', revokedAt: 9 });
  numbers.put({ list: 'devices', entry: { ...office, n: 4, ref: 'office-again' } });
  expect(numbers.deviceByKey(office.key)?.n).toBe(4);
});

test('a merge that fails changes and announces nothing', async () => {
  const [home, office] = [numberedPc('home', 1), numberedPc('office', 2)];
  office.hire('Tom', 20);
  const [before, announced] = [roster(office), [...office.announced]];
  const theirs = home.numbers.lists();
  theirs.devices[0]!.key = 'not a key';
  await expect(office.numbers.answer(theirs)).rejects.toThrow('Not base64url.');
  expect([roster(office), office.announced]).toEqual([before, announced]);
});
