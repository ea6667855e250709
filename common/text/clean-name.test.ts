import { expect, test } from 'vitest';
import { cleanName } from './clean-name.ts';

test.each([
  ['Work (ada@example.org)', undefined, 'Work'],
  ['Work · ada@local', ' ada@local ', 'Work'],
  ['Work (2)', '', 'Work (2)'],
  ['ada@example.org', undefined, 'unnamed'],
  ['x'.repeat(1e6), undefined, `${'x'.repeat(39)}…`],
])('%.60s without %s is shown as %s', (name, drop, shown) => {
  expect(cleanName(name, drop)).toBe(shown);
});
