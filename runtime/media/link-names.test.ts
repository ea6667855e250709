import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { existingPath } from './absolutize-links.ts';
import { linkNames } from './link-names.ts';

const files = ['Price list.md', 'list.md', 'in/June (final).csv', 'x](javascript:a).md', 'a\u202Edm.md'];

test.each([
  ['I wrote Price list.md. It is short.', 'I wrote {Price list.md}. It is short.'],
  [
    '**Price list.md**, list.md and "in/June (final).csv"',
    '**{Price list.md}**, {list.md} and "{in/June (final).csv}"',
  ],
  ['- [x] `Price list.md`\n    - list.md', '- [x] {Price list.md}\n    - {list.md}'],
  ['My list.mdx, none.md, Wish-list.md, /srv/list.md and ../list.md'],
  ['[Price list.md](https://a.test) ![list.md](b.png) <list.md> https://a.test/list.md `cat list.md`'],
  ['```\nlist.md\n```\n\n    list.md'],
  ['See x](javascript:a).md and a\u202Edm.md'],
])('%j', (text, linked = text) => {
  const workspace = tempFolder();
  mkdirSync(join(workspace, 'in'));
  for (const file of files) writeFileSync(join(workspace, file), '');
  const expected = linked.replace(/\{(.+?)\}/g, (_, name) => `[${name}](<${join(workspace, name)}>)`);
  expect(linkNames((name) => existingPath(workspace, name), text)).toBe(expected);
});
