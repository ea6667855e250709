import { expect, test } from 'vitest';
import { isDamage } from './damage.ts';

test.each([
  ['database disk image is malformed', true],
  ['SQLITE_CORRUPT_VTAB fts5: corruption found', true],
  ['The data file cannot be read: file is not a database', true],
  ['malformed JSON', false],
  ["EACCES: permission denied, open '/home/ann/malformed invoices.csv'", false],
])('%s: damage %s', (text, damage) => {
  expect(isDamage(new Error(text))).toBe(damage);
});
