import { expect, test } from 'vitest';
import { parseWhen } from './parse-when.ts';

const now = Date.parse('2026-03-02T09:00Z');

test.each<[unknown, string | undefined]>([
  [0, '1970-01-01T00:00Z'],
  [Number.NaN, undefined],
  [{}, undefined],
  [' ', undefined],
  ['pt90m', '2026-03-02T10:30Z'],
  ['P1DT2H3S', '2026-03-03T11:00:03Z'],
  ['PT0S', undefined],
  ['PT', undefined],
  [' IN 1.5h ', '2026-03-02T10:30Z'],
  ['+0m', '2026-03-02T09:00Z'],
  ['2 weeks', '2026-03-16T09:00Z'],
  ['in 10 mins', '2026-03-02T09:10Z'],
  ['2026-07-01', '2026-06-30T22:00Z'],
  ['2026-03-05 10:15:20.123456', '2026-03-05T09:15:20.123Z'],
  ['2026-03-05T10:15:20.5', '2026-03-05T09:15:20.500Z'],
  ['2026-03-29T02:30', '2026-03-29T01:30Z'],
  ['2025-02-29', undefined],
  ['2026-13-01', undefined],
  ['2026-03-05T24:00', undefined],
  ['2026-03-05T10:00:00-05:00', '2026-03-05T15:00Z'],
  ['2026-03-05T10:00:00 +01:00', undefined],
  ['2026-99-05T10:00Z', undefined],
  ['tomorrow at 9', '2026-03-03T08:00Z'],
  ['bis Freitag', '2026-03-05T23:00Z'],
  ['tomorrow at 4', undefined],
  ['tomorrow 04:00', '2026-03-03T03:00Z'],
  ['tomorrow at 9 call Max', undefined],
  ['tomorrow or Friday', undefined],
  [`${'0'.repeat(200)}1h`, undefined],
])('%j in Berlin is %s', (value, expected) => {
  expect(parseWhen(value, now, 'Europe/Berlin')).toBe(expected && Date.parse(expected));
});
