import { expect, test } from 'vitest';
import { frontMatterAsFence } from './front-matter.ts';
import { readTable } from './read-table.ts';

test.each([
  ['\uFEFFa;b\r\n1.234,5;12\r\n\r\n-.5;n/a', { separator: ';', header: ['a', 'b'], total: 2, numeric: [true, false] }],
  [
    'a,b\n"x,\n""y""",ab"c\n1',
    {
      rows: [
        ['x,\n"y"', 'ab"c'],
        ['1', ''],
      ],
    },
  ],
  [
    'a\tb\n12 %\t\n"never closed\n1\t2',
    {
      separator: '\t',
      rows: [
        ['12 %', ''],
        ['never closed\n1\t2', ''],
      ],
    },
  ],
  [`${',1'.repeat(69)}\n`.repeat(5001), { total: 5000, columns: 70, rows: { length: 2000 }, header: { length: 60 } }],
  ['\n\n', { header: [], total: 0 }],
])('table %#', (text, expected) => {
  expect(readTable(text, 'a.csv')).toMatchObject(expected);
});

test.each([
  ['\uFEFF--- \r\na: ````\r\n---\r\n# B', '`````yaml\na: ````\n`````\n\n# B'],
  ['---\na\n---', '```yaml\na\n```\n\n'],
  ['---\na\n----\n', '---\na\n----\n'],
])('front matter of %j', (text, expected) => {
  expect(frontMatterAsFence(text)).toBe(expected);
});
