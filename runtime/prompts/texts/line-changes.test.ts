import { expect, test } from 'vitest';
import { lineChanges } from './line-changes.ts';

test.each([
  ['a\n\nb  \nc', 'a\nb\n\n\nc\n', []],
  ['a\nb\nc', 'a\nB\nc', ['was: b', 'now: B']],
  ['a\nb\nc\nd\ne', 'x\ny\nc\ne\nf', ['was: a', 'was: b', 'now: x', 'now: y', 'was: d', 'now: f']],
  ['a\na', 'a', ['was: a']],
  ['', 'a', ['now: a']],
])('%j to %j', (before, after, changes) => {
  expect(lineChanges(before, after)).toEqual(changes);
});

test('a small change in a huge text is found; a huge change is not compared', () => {
  const many = (line: string) => `${line}\n`.repeat(30_000);
  expect(lineChanges(`${many('a')}x\n${many('b')}`, `${many('a')}y\n${many('b')}`)).toEqual(['was: x', 'now: y']);
  expect(lineChanges(many('a'), many('b'))).toBeUndefined();
});
