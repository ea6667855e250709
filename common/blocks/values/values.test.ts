import { expect, test } from 'vitest';
import { cueSeconds } from './cues.ts';
import { parseDurationMs } from './duration.ts';
import { parseLooseNumber, parseMoney } from './numbers.ts';

test.each([
  ['€ 1.234,50', 1234.5],
  ['1,234.5', 1234.5],
  ['1,234', 1.234],
  ['1,234,567', 1_234_567],
  ['-1.234.567', -1_234_567],
  ['1 234 567,5', 1_234_567.5],
  ['2,5k', 2500],
  ['$1.1 M', 1_100_000],
  ['40 %', 40],
  ['01.02.2025', undefined],
  ['1.2.3', undefined],
  ['12 apples', undefined],
  ['', undefined],
  ['9'.repeat(400), undefined],
  [true, undefined],
])('the number in %j is %j', (written, number) => {
  expect(parseLooseNumber(written)).toBe(number);
});

test.each([
  ['€12,50', { value: 12.5, currency: 'EUR' }],
  ['about 1,200.00 chf', { value: 1200, currency: 'CHF' }],
  ['$2.5k', { value: 2500, currency: 'USD' }],
  ['ca. 12 €', { value: 12, currency: 'EUR' }],
  ['5mxn', { value: 5, currency: 'MXN' }],
  [
    { amount: '9', currency: 'usdollar' },
    { value: 9, currency: 'USD' },
  ],
  [7, { value: 7, currency: 'EUR' }],
  ['free', undefined],
])('the amount in %j is %j', (written, money) => {
  expect(parseMoney(written)).toEqual(money);
});

test.each<[string, number | undefined]>([
  [' 90 ', 90_000],
  ['pt1.5h', 5_400_000],
  ['P1W1DT1S', 691_201_000],
  ['1h, 30m', 5_400_000],
  ['1 Stunde und 30 Minuten', 5_400_000],
  ['2,5 std', 9_000_000],
  ...['0', 'P', 'PT', 'P1DT', '10 minutes later', 'in 10 minutes', '3 moons', ''].map((text): [string, undefined] => [
    text,
    undefined,
  ]),
])('the duration %j is %j ms', (written, ms) => {
  expect(parseDurationMs(written)).toBe(ms);
});

test.each([
  ['1:05.5', 65.5],
  [' 01:02:03 ', 3723],
  ['12,5', 12.5],
  [1.23456, 1.235],
  ['1:5', undefined],
  [null, undefined],
])('the cue time %j is %j s', (written, seconds) => {
  expect(cueSeconds(written)).toBe(seconds);
});
