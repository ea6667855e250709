import { expect, test } from 'vitest';
import { amountProblem, amountText, readAmount } from './amounts.ts';
import { cueSeconds } from './cues.ts';
import { parseDurationMs } from './duration.ts';
import { decimalMark, readNumber } from './numbers.ts';

test.each([
  ['€ 1.234,50', 1234.5],
  ['1,234.5', 1234.5],
  ['1,234,567', 1_234_567],
  ['-1.234.567', -1_234_567],
  ['1 234 567,5', 1_234_567.5],
  ["1'250", 1250],
  ['1234.567', 1234.567],
  ['0,125', 0.125],
  ['2,5k', 2500],
  ['$1.1 M', 1_100_000],
  ['₹2.5m', 2_500_000],
  ['40 %', 40],
  ['$12,000', { unclear: '12000 or 12' }],
  ['1.250', { unclear: '1250 or 1.25' }],
  ['-1,234', { unclear: '-1234 or -1,2340' }],
  ['1,5 m', { unclear: '1500000 or 1,5' }],
  ['01.02.2025', undefined],
  ['1.2.3', undefined],
  ['1,2,3.4', undefined],
  ['10 20', undefined],
  ['12 apples', undefined],
  ['', undefined],
  ['9'.repeat(400), undefined],
  [true, undefined],
])('the number in %j is %j', (written, number) => {
  expect(readNumber(written)).toEqual(number);
});

test.each([
  [['1,250', '980', '2,5'], 1.25],
  [['1,250', '1,000,000'], 1250],
  [['1,250', '3.75'], 1250],
  [['1,250', '2,5', '2.5'], { unclear: '1250 or 1,25' }],
])('in %j, the first is %j', (texts, number) => {
  expect(readNumber(texts[0], decimalMark(texts))).toEqual(number);
});

test.each([
  ['$12,000', '$12,000', '"12,000" may be 12000 or 12: I write the one that I mean'],
  ['300 dollars', '300 dollars'],
  ['50 zł', '50 zł'],
  ['about 1,200.00 chf a year', 'about 1,200.00 chf a year'],
  [{ amount: '1.250', currency: 'EUR' }, '1.250 EUR', '"1.250" may be 1250 or 1.25: I write the one that I mean'],
  [{ value: 90.25, currency: 'EUR' }, '90.25 EUR'],
  [7, '7'],
])('the amount %j is shown as %j', (written, shown, problem?: string) => {
  const amount = readAmount(written) ?? '';
  expect([amountText(amount), amountProblem(amount)]).toEqual([shown, problem]);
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
