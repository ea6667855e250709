import { expect, test } from 'vitest';
import { ReadOnce } from './read-once.ts';

test('what was read holds until the next write, also one that reading has caused', () => {
  const db = { writes: 0 };
  const held = new ReadOnce(db);
  let read = 0;
  const next = () => held.get('a', () => ++read);
  expect([next(), next()]).toEqual([1, 1]);
  db.writes++;
  expect([next(), next()]).toEqual([2, 2]);
  expect(held.get('b', () => ++db.writes)).toBe(2);
  expect(next()).toBe(3);
});
