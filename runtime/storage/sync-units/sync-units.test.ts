import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { compareUnits, type SyncUnit } from '../../../common/records/sync-unit.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { canonicalHash } from './canonical-hash.ts';
import { SyncUnits } from './sync-units.ts';

function setUp() {
  const units = new SyncUnits(databaseAt());
  const put = (key: string, v: string, at: number, gone = false) => units.put('tasks', key, { v, at, gone, h: '' });
  return { units, put };
}

const keysOf = (page: { key: string }[]) => page.map(({ key }) => key).join('');

test('existing records are stamped in order, around those that have a unit', () => {
  const { units, put } = setUp();
  put('b', '2.1.1', 5);
  expect(() => put('c', '1.2', 5)).toThrow('not a stamp: 1.2');
  expect(units.missing('tasks', ['c', 'b', 'a'])).toEqual(['c', 'a']);

  units.putExisting(
    'tasks',
    ['a', 'b', 'c'].map((key) => [key, `hash of ${key}`]),
    { source: '1.4', base: 10 },
  );
  expect(units.inRange('tasks', { lo: '', hi: null })).toEqual([
    { key: 'a', h: 'hash of a', v: '1.4.11', at: 0 },
    { key: 'b', h: '', v: '2.1.1', at: 5 },
    { key: 'c', h: 'hash of c', v: '1.4.13', at: 0 },
  ]);
  expect(keysOf(units.inRange('tasks', { lo: 'a', hi: 'b' }))).toBe('b');
});

test('pages hold each unit that a peer lacks once, also among units of one time', () => {
  const { units, put } = setUp();
  const stamps = { a: '1.4.12', b: '1.4.13', c: '1.4.100', d: '1.10.1', e: '2.1.1' };
  for (const [key, v] of Object.entries(stamps)) put(key, v, 7);
  put('f', '2.1.2', 0);
  units.put('agents', 'x', { v: '2.1.3', at: 7, gone: false, h: '' });

  const pages: SyncUnit[][] = [];
  do pages.push(units.lacking('tasks', { '1.4': 12 }, pages.at(-1)?.at(-1), 2));
  while (pages.at(-1)?.length && pages.length < 9);
  expect(pages.map(keysOf)).toEqual(['fd', 'bc', 'e', '']);
  expect(keysOf(units.lacking('tasks', {}, undefined, 400, { lo: 'a', hi: 'c' }))).toBe('bc');
});

test('a tombstone is forgotten only in the version that was read', () => {
  const { units, put } = setUp();
  put('again', '1.1.3', 3, true);
  put('swept', '1.1.2', 2, true);
  put('alive', '1.1.1', 1);
  expect(units.tombstones().map(({ key }) => key)).toEqual(['swept', 'again']);
  put('again', '1.1.4', 4, true);

  for (const [key, v] of Object.entries({ alive: '1.1.1', swept: '1.1.2', again: '1.1.3' }))
    units.forget('tasks', key, v);
  expect([units.counts(), units.get('tasks', 'swept')]).toEqual([{ units: 2, tombstones: 1 }, undefined]);
});

test('hashes and the order of versions are the same on every device', () => {
  const text = '{"10":1,"9":1,"a":[2,{"c":4,"d":3},null]}';
  expect(canonicalHash({ a: [2, { d: 3, c: 4 }, undefined], gone: undefined, 9: 1, 10: 1 })).toBe(
    createHash('sha1').update(text).digest('hex'),
  );
  const ordered = [
    { v: '10.1.1', at: 5 },
    { v: '2.1.9', at: 6 },
    { v: '2.1.10', at: 6 },
    { v: '10.1.1', at: 6 },
  ];
  expect(ordered.toReversed().sort(compareUnits)).toEqual(ordered);
});
