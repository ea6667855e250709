import { expect, test } from 'vitest';
import { mergeWords } from './learned-words-row.tsx';
import { voicesForLanguage } from './reading-voice-row.tsx';

test.each([
  [
    ['Ostrava', 'Kunze'],
    [' KUNZE\n & Co ', 'kunze'],
    ['Ostrava', 'KUNZE & Co', 'kunze'],
  ],
  [
    ['Kunze', 'Ostrava'],
    ['kunze', 'Kunze', '\t'],
    ['Ostrava', 'kunze'],
  ],
  [['a'], ['x'.repeat(81), 'x'.repeat(80)], ['a', 'x'.repeat(80)]],
])('%j and %j are learned as %j', (words, added, result) => {
  expect(mergeWords(words, added)).toEqual(result);
});

test('the oldest of too many words goes', () => {
  const words = Array.from({ length: 1000 }, (_, at) => `word ${at}`);
  expect(mergeWords(words, ['new'])).toEqual([...words.slice(1), 'new']);
});

const voices = [
  { name: 'Anna', lang: 'de-DE' },
  { name: 'Hans', lang: 'de_AT' },
  { name: 'Tom', lang: 'en-GB' },
];

test.each([
  ['de-AT', '', ['Anna', 'Hans'], {}],
  ['fr', '', ['Anna', 'Hans', 'Tom'], {}],
  ['', 'Tom', ['Anna', 'Hans', 'Tom'], {}],
  ['de', 'Tom', ['Anna', 'Hans'], { otherLanguage: true }],
  ['de', 'Eve', ['Anna', 'Hans'], { missing: true }],
])('in "%s" with "%s" chosen, %j are offered', (language, chosen, offered, marks) => {
  const result = { missing: false, otherLanguage: false, ...marks, offered };
  expect(voicesForLanguage(voices, language, chosen)).toEqual(result);
});
