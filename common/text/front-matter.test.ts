import { expect, test } from 'vitest';
import { parseFrontMatter, readFrontMatter } from './front-matter.ts';

test.each<[string, unknown]>([
  ['x: 5', 5],
  ['x: 5 # five', '5'],
  ['x : ~', null],
  ['x: false', false],
  ["x: 'It''s # mine'", "It's # mine"],
  ['x: "a \\"b\\" \\q"', 'a "b" \\q'],
  ["x: [a, 'b, c', , 2]", ['a', 'b, c', 2]],
  ['x: {"a": 1}', { a: 1 }],
  ['x:\n  - a\n\n  - "b"', ['a', 'b']],
  ['x:\n  y:\n    - a\n  z: 1', { y: ['a'], z: 1 }],
  ['x: |\n  one\n    two\n', 'one\n  two'],
  ['x: >-\n  one\n\n  two', 'one two'],
  ['# note\nx: one\n  two\nnot an entry\n  three', 'one two'],
])('%j', (header, value) => {
  expect(readFrontMatter(header)).toEqual({ x: value });
});

test('the header ends at its first closing line, and no key reaches the prototype', () => {
  expect(parseFrontMatter('\uFEFF---\r\na: 1\r\n--- \r\n\r\nText\r\n---\r\nMore')).toEqual({
    data: { a: 1 },
    body: 'Text\n---\nMore',
  });
  expect(parseFrontMatter('---\na: 1\n')).toEqual({ data: {}, body: '---\na: 1' });
  expect(readFrontMatter('__proto__:\n  name: x').name).toBeUndefined();
});
