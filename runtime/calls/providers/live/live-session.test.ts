import { expect, test } from 'vitest';
import { splitByBytes } from './live-session.ts';

test('long texts go out in pieces that keep words and characters whole', () => {
  expect(splitByBytes('a bc def ghij', 6)).toEqual(['a bc ', 'def ', 'ghij']);
  expect(splitByBytes('ääää', 5)).toEqual(['ää', 'ää']);
  expect(splitByBytes('a bcdefgh', 6)).toEqual(['a bcde', 'fgh']);
  expect(splitByBytes('', 6)).toEqual([]);
});
