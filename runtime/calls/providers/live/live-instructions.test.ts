import { expect, test } from 'vitest';
import { liveInstructions, splitByBytes } from './live-instructions.ts';

test('long texts go out in pieces that keep words and characters whole', () => {
  expect(splitByBytes('a bc def ghij', 6)).toEqual(['a bc ', 'def ', 'ghij']);
  expect(splitByBytes('ääää', 5)).toEqual(['ää', 'ää']);
  expect(splitByBytes('a bcdefgh', 6)).toEqual(['a bcde', 'fgh']);
  expect(splitByBytes('', 6)).toEqual([]);
});

test('the newest of a long history is what the voice knows', () => {
  const history = Array.from({ length: 10 }, (_, at) => ({ role: 'user' as const, text: `${at} ${'x'.repeat(1000)}` }));
  const text = liveInstructions({ engine: 'gpt-live', model: '', instructions: ' I am Mara. ', context: '', history });
  expect(text).toMatch(/^I am Mara\.\n\n## The chat so far \(oldest first\)\nPerson: 5 x/);
});
