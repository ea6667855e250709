import { expect, test } from 'vitest';
import { effectiveAt, nextDayStart } from './day-start.ts';
import { dayMs } from './durations.ts';
import {
  clockTimeWithSeconds,
  dayAndTime,
  dayMonthTime,
  fullDateTime,
  timeOrDayTime,
  whenLabel,
} from './format-time.ts';
import { resolveZone } from './zone.ts';

const zone = 'Europe/Berlin';
const at = Date.parse('2025-02-03T09:05:07+01:00');
const midnight = Date.parse('2025-09-01T00:00+02:00');

test.each([
  [clockTimeWithSeconds(at, zone), '09:05:07'],
  [fullDateTime(at, zone), 'Mon 3 Feb 2025, 09:05'],
  [fullDateTime(at, 'Pacific/Honolulu'), 'Sun 2 Feb 2025, 22:05'],
  [dayAndTime(at, zone, Date.parse('2026-01-01T00:30+01:00')), 'Mon 3 Feb 2025 09:05'],
  [timeOrDayTime(at, zone, at + 1000), '09:05'],
  [timeOrDayTime(at, zone, at + dayMs), '3 Feb 09:05'],
  [dayMonthTime(at, zone, at), '3 Feb 09:05'],
  [whenLabel({ at: midnight }, zone, at), 'Mon 1 Sept, no time'],
  [whenLabel({ at: midnight, minutes: 30 }, zone, at), 'Mon 1 Sept 00:00'],
])('%s', (text, expected) => {
  expect(text).toBe(expected);
});

test("an unknown zone is the system's", () => {
  const system = new Intl.DateTimeFormat().resolvedOptions().timeZone;
  expect([resolveZone('Mars/Olympus'), resolveZone(''), resolveZone(zone)]).toEqual([system, system, zone]);
  expect(fullDateTime(at, 'Mars/Olympus')).toBe(fullDateTime(at, system));
});

test('the day starts by the wall clock, also on the day the clocks change', () => {
  const sunday = Date.parse('2026-03-29T00:00+01:00');
  expect(effectiveAt({ at: sunday }, zone, '07:30')).toBe(Date.parse('2026-03-29T07:30+02:00'));
  expect(effectiveAt({ at: sunday, minutes: 30 }, zone)).toBe(sunday);
  expect(nextDayStart(Date.parse('2026-03-28T08:00+01:00'), zone, 'early')).toBe(Date.parse('2026-03-29T08:00+02:00'));
});
