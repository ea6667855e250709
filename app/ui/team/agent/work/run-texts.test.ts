import { expect, test } from 'vitest';
import { modelReason } from './run-texts.ts';

test.each([
  [
    "executing runs on the local tier's first choice · chat · not weighed · effort medium",
    'The best of the local models for everyday work · chat · medium effort',
  ],
  [
    "leading runs on the strong tier's best value · coding",
    'The best value of the strong models for leading others · coding',
  ],
  ['asked for gpt – below the tier this mode asks for', 'Asked for gpt – below the tier this mode asks for'],
])('%s', (notes, words) => {
  expect(modelReason(notes)).toBe(words);
});
