import { expect, test, vi } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { PlayedNetwork } from '../harness/played-network.test-support.ts';
import { PlayedPc } from '../harness/played-pc.test-support.ts';
import { stampRecords } from './first-stamps.ts';
import { renumberVersions } from './renumber-versions.ts';
import { SyncSeen } from './sync-seen.ts';
import { sweepTombstones } from './tombstones.ts';

function company() {
  const clock = { time: 1_000_000 };
  const pcs = ['a', 'b', 'c'].map((name) => new PlayedPc(name, () => clock.time++)) as [PlayedPc, PlayedPc, PlayedPc];
  const network = new PlayedNetwork(pcs);
  const meetAll = async () => {
    const [a, b, c] = pcs;
    for (const pair of [
      [a, b],
      [b, c],
      [a, c],
      [a, b],
    ] as const)
      await network.meet(...pair);
  };
  const rows = (sql: string) => pcs.map(({ db }) => db.all(sql).map((row) => Object.values(row).join(' ')));
  const problems = () => pcs.flatMap(({ log }) => log.problems());
  return { pcs, clock, network, meetAll, rows, problems };
}

const everywhere = (...rows: string[]) => [rows, rows, rows];

test('PCs give each other their records, edits and removals', async () => {
  const { pcs, meetAll, rows, problems } = company();
  const [a, b] = pcs;
  insertRows(a.db, 'conversations', { id: 'c1', title: 'Plans' }, { id: 'c2', title: 'Old' });
  insertRows(a.db, 'messages', { id: 'm1', conversation_id: 'c1', body: 'Hello' });
  insertRows(b.db, 'tasks', { id: 't1', title: 'Call Ann' });
  await meetAll();
  const titles = 'SELECT title FROM conversations UNION SELECT body FROM messages UNION SELECT title FROM tasks';
  expect(rows(titles)).toEqual(everywhere('Call Ann', 'Hello', 'Old', 'Plans'));

  a.db.run("UPDATE tasks SET title = 'Call Bob', conversation_id = 'c1'");
  b.db.run("DELETE FROM conversations WHERE id = 'c2'");
  await meetAll();
  expect(rows('SELECT title, conversation_id FROM tasks')).toEqual(everywhere('Call Bob c1'));
  expect(rows(titles)).toEqual(everywhere('Call Bob', 'Hello', 'Plans'));
  expect(problems()).toEqual([]);
});

test('where two write the same words, a third who wrote others in between gets them too', async () => {
  const { pcs, clock, network, meetAll, rows } = company();
  const [a, b, c] = pcs;
  insertRows(a.db, 'tasks', { id: 't1', title: 'Call Ann' });
  await meetAll();
  network.join(b);
  const write = ({ db, records }: PlayedPc, title: string) => {
    clock.time += 100;
    db.run('UPDATE tasks SET title = ?', [title]);
    records.settle();
  };
  write(a, 'Call Bob');
  write(c, 'Call Cleo');
  write(b, 'Call Bob');
  await network.meet(a, b);
  expect(rows('SELECT title FROM tasks')).toEqual(everywhere('Call Bob'));
});

test('what follows from a removal on another PC is no news, and beats no edit', async () => {
  const { pcs, clock, network, meetAll, rows } = company();
  const [a, b, c] = pcs;
  insertRows(a.db, 'conversations', { id: 'c1', title: 'Plans' });
  insertRows(a.db, 'messages', { id: 'm1', conversation_id: 'c1', body: 'Hello' });
  insertRows(a.db, 'tasks', { id: 't1', title: 'Call Ann', conversation_id: 'c1' });
  await meetAll();
  const made = b.numbers.counter();
  network.join(c);
  c.db.run("UPDATE tasks SET title = 'Call Bob'");
  clock.time += 100;
  const removal = { k: 'conversations', id: 'c1', v: '1.1.90', at: clock.time, s: null };
  await b.records.apply({ units: [removal] }, b.peer(a));
  await network.meet(b, c);
  const titles = 'SELECT title FROM tasks UNION ALL SELECT body FROM messages';
  expect([rows(titles).slice(1), b.numbers.counter()]).toEqual([[['Call Bob'], ['Call Bob']], made]);
});

test('an edit stands over what another PC merged of the version before it, though its own clock is behind', async () => {
  const { pcs, network, rows } = company();
  const [a, b, c] = pcs;
  for (const pc of [a, b]) await network.meet(pc, c);
  insertRows(b.db, 'conversations', { id: 'c1', title: 'Plans' });
  insertRows(b.db, 'members', { conversation_id: 'c1', member_id: 'bob', joined_at: 1 });
  const ann = { member_id: 'ann', kind: 'human', role: 'member', joined_at: 1, left_at: null };
  const chat = { id: 'c1', title: 'Plans', created_by: 'human', created_at: 1, updated_at: 1, members: [ann] };
  const unit = { k: 'conversations', id: 'c1', v: '1.3.50', at: 5e9, s: chat };
  for (const pc of [a, b]) await pc.records.apply({ units: [unit] }, pc.peer(c));

  a.db.run("UPDATE conversations SET title = 'New plans'");
  await network.meet(a, b);
  const facts = 'SELECT title FROM conversations UNION ALL SELECT member_id FROM members ORDER BY 1';
  expect(rows(facts)).toEqual(everywhere('New plans', 'ann', 'bob'));
});

test('a chat that was removed is opened anew for all, as the room of a task is when somebody writes there again', async () => {
  const { pcs, clock, network, meetAll, rows } = company();
  const [a, b, c] = pcs;
  const open = ({ db }: PlayedPc, word: string) => {
    insertRows(db, 'conversations', { id: 't1', title: 'Pack', created_at: clock.time });
    insertRows(db, 'messages', { id: word, conversation_id: 't1', body: word });
  };
  open(a, 'Packed half');
  await meetAll();
  network.join(c);
  b.db.run("DELETE FROM conversations WHERE id = 't1'");
  await network.meet(a, b);
  clock.time += 100;
  open(a, 'Packed all');
  await meetAll();
  expect(rows('SELECT body FROM messages')).toEqual(everywhere('Packed all'));
});

test('a removal outlives the backups in which the record still is', async () => {
  const { pcs, clock, network, meetAll, rows } = company();
  const [a, b] = pcs;
  insertRows(a.db, 'tasks', { id: 't1', title: 'Call Ann' });
  await meetAll();
  const backup = b.save();
  a.db.run('DELETE FROM tasks');
  await meetAll();
  clock.time += 300 * dayMs;
  expect(pcs.map(({ records }) => sweepTombstones(records))).toEqual([0, 0, 0]);

  b.restore(backup);
  network.join(b);
  b.db.run("UPDATE tasks SET sort = 1 WHERE id = 'other'");
  await meetAll();
  expect(rows('SELECT id FROM tasks')).toEqual([[], [], []]);
  clock.time += 200 * dayMs;
  expect(pcs.map(({ records }) => sweepTombstones(records))).toEqual([1, 1, 1]);
});

test('what is written while a link comes up goes out in the version that it has here', async () => {
  const [, { db, records }] = company().pcs;
  await records.stamped();
  const sent = new Map<string, string>();
  records.onVersion = ({ key, v }) => sent.set(key, v);
  records.fullyStamped.clear();
  insertRows(db, 'tasks', { id: 't1', title: 'Call Ann' });
  await stampRecords(records);
  expect(sent.get('t1')).toBe(records.units.get('tasks', 't1')?.v);
});

test('what is known of a device by its number follows when two swap theirs', () => {
  const db = databaseAt();
  const [kv, units, seen] = [new KvStore(db), new SyncUnits(db), new SyncSeen(db)];
  const swap: [number, number][] = [
    [2, 3],
    [3, 2],
  ];
  for (const [n] of swap) {
    for (const namespace of Object.values(keptByDevice)) {
      kv.set(namespace, `${n}`, `alone ${n}`, 0);
      kv.set(namespace, `${n}/tasks/2.3.1`, n, 0);
    }
    units.put('tasks', `made by ${n}`, { v: `1.${n}.7`, at: 1, gone: false, h: 'h' });
    seen.raise(n, { [`1.${n}`]: 10 * n });
  }
  renumberVersions(db, { users: [], devices: swap, ids: [], added: { users: 0, devices: [] }, restamped: 0 });
  for (const [n, to] of swap) {
    for (const namespace of Object.values(keptByDevice))
      expect([kv.get(namespace, `${to}`), kv.get(namespace, `${to}/tasks/2.3.1`)], namespace).toEqual([
        `alone ${n}`,
        n,
      ]);
    expect([units.get('tasks', `made by ${n}`)?.v, seen.of(to)]).toEqual([`1.${to}.7`, { [`1.${to}`]: 10 * n }]);
  }
});

test('numbers that move while records get their first stamps leave none without one', async () => {
  const [, pc] = company().pcs;
  const { db } = pc;
  await pc.records.stamped();
  insertRows(db, 'agents', ...[1, 2, 3].map((n) => ({ id: `1.1.${n}`, name: `Agent ${n}` })));
  db.run('DELETE FROM sync_marks');
  pc.records.fullyStamped.clear();
  // Each slice has time for one record.
  let time = 0;
  const timing = vi.spyOn(performance, 'now').mockImplementation(() => (time += 10));
  const stamping = pc.records.stampRecords();
  while (!pc.records.units.get('agents', '1.1.1')) await new Promise(setImmediate);
  const ids = [1, 2, 3].map((n): [string, string] => [`1.1.${n}`, `1.3.${n}`]);
  const moves = {
    users: [],
    devices: [[1, 3]] as [number, number][],
    ids,
    added: { users: 0, devices: [] },
    restamped: 3,
  };
  db.tx(() => {
    db.run("UPDATE agents SET id = '1.3.' || substr(id, 5)");
    db.run("UPDATE sync_units SET key = '1.3.' || substr(key, 5) WHERE kind = 'agents'");
    renumberVersions(db, moves);
  });
  pc.records.renumbered(moves, Promise.resolve());
  await stamping;
  timing.mockRestore();
  await pc.records.stampRecords();
  expect(pc.records.units.missing('agents', ['1.3.1', '1.3.2', '1.3.3'])).toEqual([]);
});

test('a user that another PC holds under an old number, too, is no sign that the data here was set back', async () => {
  const { pcs, meetAll } = company();
  const [a] = pcs;
  await meetAll();
  const { user, device } = a.records.self() ?? {};
  const v = `${user}.${device}.1`;
  a.records.countOn({}, [{ kind: 'users', key: '5', v }]);
  expect(a.numbers.counter()).toBeLessThan(1000);
  a.records.countOn({}, [{ kind: 'tasks', key: '1.1.5', v }]);
  expect(a.numbers.counter()).toBeGreaterThan(1_000_000);
});

test('no PC is made to count so far by what another one claims to have heard of it that no stamps are left', async () => {
  const { pcs, meetAll } = company();
  const [a] = pcs;
  await meetAll();
  const { starts } = a.records.stamps.pcStarts;
  insertRows(a.db, 'tasks', { id: 't1', title: 'Call Ann' });
  a.records.settle();
  a.start();
  a.records.countOn({}, [], { starts, counted: 9e14 });
  expect(a.numbers.counter()).toBeLessThan(1000);
  a.records.countOn({}, [], { starts, counted: 900 });
  expect(a.numbers.counter()).toBeGreaterThan(1_000_000);
});

test('a PC whose disk is set back each night has all that the others have, and they what it wrote', async () => {
  const { pcs, clock, network, rows } = company();
  const [a, b] = pcs;
  await network.meet(a, b);
  const disk = a.save();
  const write = async (run: () => void) => {
    network.join(a);
    clock.time += 1000;
    run();
    a.records.settle();
    await network.meet(a, b);
  };
  for (let day = 0; day < 12; day++) {
    a.load(disk);
    await write(() => insertRows(a.db, 'tasks', { id: `t${day}`, title: 'new' }));
    await write(() => a.db.run("UPDATE tasks SET title = 'done'"));
  }
  const all = Array(12).fill('done');
  expect(rows('SELECT title FROM tasks').slice(0, 2)).toEqual([all, all]);
});

test('a PC that is set back to before any start of which others heard counts on once, and all end alike', async () => {
  const { pcs, clock, network, meetAll, rows } = company();
  const [a, b] = pcs;
  const change = (pc: PlayedPc, id: string, title: string) => {
    clock.time += 1000;
    pc.db.run('UPDATE tasks SET title = ? WHERE id = ?', [title, id]);
    pc.records.settle();
  };
  insertRows(a.db, 'tasks', { id: 't1', title: 'Call Ann' }, { id: 't2', title: 'Pack' });
  await meetAll();
  const disk = a.save();
  disk.kv = disk.kv?.filter(({ ns, key }) => `${ns}/${key}` !== 'sync/starts') ?? [];
  a.start();
  network.join(a);
  await network.meet(a, b);
  change(a, 't1', 'lost');
  await network.meet(a, b);
  a.load(disk);
  network.join(a);
  change(a, 't2', 'Pack all');
  change(b, 't1', 'Call Bob');
  await meetAll();
  expect(rows('SELECT title FROM tasks ORDER BY id')).toEqual(everywhere('Call Bob', 'Pack all'));
  expect(a.numbers.counter()).toBeLessThan(2_000_100);
});

test('a PC that hears it was set back has all of it stored or none, and is not told so for ever', () => {
  const [a] = company().pcs;
  insertRows(a.db, 'tasks', { id: 't1', title: 'Call Ann' });
  a.records.settle();
  const { pcStarts } = a.records.stamps;
  const tell = () => a.records.countOn({}, [], { starts: [], counted: a.numbers.counter() + 900 });
  const before = pcStarts.starts;
  const undone = () =>
    a.db.tx(() => {
      tell();
      throw new Error('The disk is full.');
    });
  expect(undone).toThrow('full');
  expect(pcStarts.starts).toEqual(before);
  for (let times = 0; times < 100; times++) tell();
  expect(pcStarts.starts).not.toEqual(before);
  expect(a.numbers.counter()).toBeLessThan(50_000_000);
});
