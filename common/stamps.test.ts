import { expect, test } from 'vitest';
import { formatStamp, parseStamp, stampSource } from './stamps.ts';

test.each(['0.0.1', '12.3.999999999999999'])('%s is a stamp', (text) => {
  expect(formatStamp(parseStamp(text)!)).toBe(text);
});

test.each(['01.2.3', '1.2.0', '1.2', '1.2.3 ', '1.2.3\n', '1.2.1000000000000000', '1000000000.1.1'])(
  '%j is none',
  (text) => {
    expect([parseStamp(text), stampSource(text)]).toEqual([undefined, undefined]);
  },
);

test('no stamp is written of numbers that cannot be one', () => {
  expect(() => formatStamp({ user: 1, device: 1, counter: 0 })).toThrow('not a stamp: 1.1.0');
});
