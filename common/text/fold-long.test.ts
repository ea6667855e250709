import { expect, test } from 'vitest';
import { foldBlankLines, foldLong } from './fold-long.ts';

test('blank lines push nothing out of sight', () => {
  expect(foldBlankLines(`echo a\n\n\necho b${'\n \t'.repeat(90)}\nrm -r ~`)).toBe(
    'echo a\n\n\necho b\n\n⟨90 blank lines⟩\n\nrm -r ~',
  );
});

test.each([
  ['few lines', 'a\n'.repeat(9), undefined],
  ['many lines', `${'a\n'.repeat(500)}rm -r ~`, '485 lines'],
  ['one long line', `${'a'.repeat(5000)}rm -r ~`, '4107 characters'],
  ['long lines', `${'a'.repeat(600)}\n${'b'.repeat(400)}rm -r ~`, '108 characters'],
])('of %s the beginning and the end are shown', (_, text, left) => {
  const folded = foldLong(text);
  expect(folded?.left).toBe(left);
  if (folded) expect([text.startsWith(folded.start), folded.end.endsWith('rm -r ~')]).toEqual([true, true]);
});
