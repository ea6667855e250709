import { expect, test } from 'vitest';
import { testServices } from '../../tests/support/test-services.ts';

test('set replaces, insert does not, and a damaged value reads as missing', async () => {
  const { kv, db } = await testServices();
  kv.set('t', 'a', 'first', 1);
  kv.set('t', 'a', { second: true }, 2);
  expect([kv.insert('t', 'a', 'third', 3), kv.insert('t', 'b', undefined, 4)]).toEqual([false, true]);
  db.run("INSERT INTO kv VALUES ('t', 'c', '{', 5)");

  expect(kv.list('t')).toEqual([
    { key: 'a', value: { second: true }, updatedAt: 2 },
    { key: 'b', value: null, updatedAt: 4 },
    { key: 'c', value: undefined, updatedAt: 5 },
  ]);
  expect([kv.has('t', 'c'), kv.delete('t', 'c'), kv.delete('t', 'c')]).toEqual([true, true, false]);
});

test.each([
  ['a/', ['a/10', 'a/2', 'a/😀']],
  ['a\0', ['a\0x', 'a\0y']],
  ['a\0y', ['a\0y']],
  ['a%', []],
])('the prefix %j addresses exactly its keys', async (prefix, expected) => {
  const { kv } = await testServices();
  const keys = ['a', 'A/1', 'a/2', 'a/😀', 'a/10', 'ab/1', 'a\0y', 'a\0x'];
  for (const key of keys) for (const ns of ['t', 'other']) kv.set(ns, key, 1, 1);

  expect(kv.list('t', prefix).map(({ key }) => key)).toEqual(expected);
  expect(kv.deletePrefix('t', prefix)).toBe(expected.length);
  expect(kv.list('other')).toHaveLength(keys.length);
});
