import { expect, test } from 'vitest';
import { mergeEdits, withChangesOf } from './merge-edits.ts';

const before = 'Rye\nSpelt\nMilk\nSalt';

test.each([
  ['nothing of theirs', 'Rye\nOats\nMilk\nSalt', before, 'Rye\nOats\nMilk\nSalt'],
  ['other lines', 'Rye 2\nSpelt\nMilk\nSalt', 'Rye\nSpelt\nMilk\nSalt 1', 'Rye 2\nSpelt\nMilk\nSalt 1'],
  ['lines around theirs', 'Rye 2\nSpelt\nMilk\nSalt 2', 'Rye\nSpelt 1\nMilk\nSalt', 'Rye 2\nSpelt 1\nMilk\nSalt 2'],
  ['more at the same end', `${before}\nYeast`, `${before}\nButter`, `${before}\nButter\nYeast`],
  ['the same line', 'Rye\nSpelt 2\nMilk\nSalt', 'Rye\nSpelt 1\nMilk\nSalt', 'Rye\nSpelt 1\nSpelt 2\nMilk\nSalt'],
  ['the same line alike', 'Rye\nMilk\nSalt 2', 'Rye\nMilk\nSalt', 'Rye\nMilk\nSalt 2'],
  ['a line that they removed', 'Rye\nSpelt 2\nMilk\nSalt', 'Rye\nMilk\nSalt', 'Rye\nSpelt 2\nMilk\nSalt'],
  ['an empty text', 'Yeast', 'Butter', 'Butter\nYeast', ''],
])('two changes of a text both stay: %s', (_, mine, theirs, merged, base = before) => {
  expect(mergeEdits(base, mine, theirs)).toBe(merged);
});

test.each([
  ['beside its own lines', 'Rye\nMilk\nSalt', 'Rye 2\nSpelt\nMilk\nSalt\nYeast', 'Rye 2\nMilk\nSalt\nYeast'],
  ['in its own lines', 'Rye\nMilk\nSalt', 'Rye\nSpelt 2\nMilk\nSalt', 'Rye\nMilk\nSalt'],
  ['at its own end', before, 'Rye\nSpelt\nMilk\nSalt\nYeast', `${before}\nYeast`],
  [
    'that do not pass',
    before,
    'Rye 2\nSpelt\nMilk',
    'Rye\nSpelt\nMilk',
    (lines: readonly string[]) => lines.length === 0,
  ],
])('a text takes over the changes of another: %s', (_, text, after, changed, takes = () => true) => {
  expect(withChangesOf(text, [before, after], takes)).toBe(changed);
});
