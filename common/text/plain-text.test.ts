import { expect, test } from 'vitest';
import { flattenMarkdownLinks } from './markdown-links.ts';
import { dropInvisibleChars, plainMarkup, plainSnippet } from './plain-text.ts';

test.each([
  ['See [guide](docs/guide.md "Home").', 'See guide.', 'See guide (docs/guide.md).'],
  ['[a.md](a.md) [](b.md) [c]()', 'a.md  c', 'a.md b.md [c]()'],
  ['[not\na link](x)', '[not\na link](x)', '[not\na link](x)'],
])('links in %j', (text, labels, withAddresses) => {
  expect([flattenMarkdownLinks(text), flattenMarkdownLinks(text, true)]).toEqual([labels, withAddresses]);
});

test('plain text keeps the words and nothing that a reader cannot see or should not hear', () => {
  const text = '![Cat](c.png) <b>is</b> [here](u)<|end|>[[a\nb]] (secret://sec_1)\n```js\n1 < 2\n```';
  expect(plainMarkup(text)).toBe('Cat is here ()\n1 < 2\n');
  expect(dropInvisibleChars('a\u200b\u202e\u{e0041}\r\tb\n')).toBe('a\tb\n');
});

test('a snippet is one plain line', () => {
  expect(plainSnippet('# **Rent** for\n> `May`\u200b  a_b [here](u)\n- 3 * 4', 40)).toBe('Rent for May a_b here 3 * 4');
  expect([plainSnippet('The rent is due', 9), plainSnippet(undefined, 9)]).toEqual(['The rent…', '']);
});
