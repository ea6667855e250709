import { expect, test } from 'vitest';
import { keyName } from './key-names.ts';

/** The symbols of a key, as a keyboard of two layouts has them: small and capital, in one and the other. */
test.each([
  ['a letter', [0x66, 0x46, 0x66, 0x46], 'f', 'F'],
  ['a letter of a keyboard that is Russian first', [0x6c1, 0x6e1, 0x66, 0x46], 'f', 'F'],
  ['plus beside its equals sign', [0x3d, 0x2b], '=', '+'],
  ['plus among the numbers', [0xffab, 0xffab], '+', '+'],
  ['Tab, which Shift makes another symbol', [0xff09, 0xfe20], 'Tab', 'Tab'],
  ['F12, with nothing beside it', [0xffc9, 0], 'F12', 'F12'],
])('%s has the name that web pages know', (_, symbols, plain, withShift) => {
  expect([keyName(symbols, false), keyName(symbols, true)]).toEqual([plain, withShift]);
});
