import { expect, test } from 'vitest';
import { chunkText } from './chunk-text.ts';
import { absolutePlace, placeKey } from './place-keys.ts';
import { skipReason } from './skip-reason.ts';

test('a text is cut at headings with an overlap, and a long line into slices', () => {
  const spans = (text: string) => chunkText(text).map(({ from, to, text }) => [from, to, text.length]);
  expect(spans('a\r\nb\rc')).toEqual([[1, 3, 5]]);
  expect(spans(' \n\n')).toEqual([]);
  expect(spans('x'.repeat(5000))).toEqual([
    [1, 1, 1799],
    [1, 1, 1799],
    [1, 1, 1402],
  ]);
  expect(spans('車'.repeat(500))).toEqual([
    [1, 1, 449],
    [1, 1, 51],
  ]);
  expect(spans(`${`${'x'.repeat(99)}\n`.repeat(6)}# Next`)).toEqual([
    [1, 6, 599],
    [5, 7, 206],
  ]);
});

test.each([
  ['.env.local', 'secrets'],
  ['Meine Passwörter 2024.txt', 'looks like secrets'],
  ['api-keys.yml', 'looks like secrets'],
  ['bitwarden_export_1.json', 'looks like secrets'],
  ['server.key', 'looks like secrets'],
  ['tokenizer.json', undefined],
  ['passwords.md', undefined],
  ['app.min.js', 'generated'],
  ['data.SQLITE3', 'binary'],
])('a walk leaves out %s as %s', (name, reason) => {
  expect(skipReason(name, false)).toBe(reason);
});

test('on Windows two spellings of a path are one place', () => {
  const keys = ['C:\\Work\\A.txt', ' c:/work/x/../a.txt/', 'C:', 'work'].map((place) => {
    const path = absolutePlace(place, 'win32');
    return path && placeKey(path, 'win32');
  });
  expect(keys).toEqual(['c:/work/a.txt', 'c:/work/a.txt', undefined, undefined]);
});
