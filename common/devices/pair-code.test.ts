import { expect, test } from 'vitest';
import { pairLink, readPairCode } from './pair-code.ts';

test('a code is read as it is typed or linked, alone or with the digits that keep a place', () => {
  const alone = { code: '123456782' };
  const placed = { ...alone, place: '012345' };
  const link = pairLink('http://10.0.0.2:4747', placed);
  // Older apps take all that follows the last "#".
  expect(link).toMatch(/\/pair\/#123456782$/);
  expect(['123 456-782', pairLink('', alone)].map(readPairCode)).toEqual([alone, alone]);
  expect(['123 456 782 012 345', link].map(readPairCode)).toEqual([placed, placed]);
  expect(() => readPairCode('123 456 782 0')).toThrow('A code has 9 digits.');
});
