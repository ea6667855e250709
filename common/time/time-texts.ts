import { attempt } from '../attempt.ts';
import { countOf } from '../text/cut-text.ts';
import { dayMs, hourMs, weekMs } from './durations.ts';
import { localDate } from './local-time.ts';

export function agoText(then: number, now: number): string {
  const age = now - then;
  const inUnits = (unitMs: number, unit: string) => `${countOf(Math.round(age / unitMs), unit)} ago`;
  if (age < hourMs) return 'just now';
  if (age < dayMs) return inUnits(hourMs, 'hour');
  if (age < 14 * dayMs) return inUnits(dayMs, 'day');
  if (age < 60 * dayMs) return inUnits(weekMs, 'week');
  return age < 365 * dayMs ? inUnits(30 * dayMs, 'month') : inUnits(365 * dayMs, 'year');
}

export function savedText(time: number, now: number, zone: string): string {
  return `saved ${localDate(time, zone)}, ${agoText(time, now)}`;
}

/** A note that was written by hand may carry a time that no calendar has. */
export function utcDay(time: number): string {
  return attempt(() => new Date(time).toISOString().slice(0, 10)) ?? '?';
}
