import { dayMs, hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import type { ContentLine } from './content-line.ts';
import { tzidZone } from './ics-zone.ts';

/** A date, or a date and time, as a calendar text says it. */
export interface IcsTime {
  allDay: boolean;
  /** "YYYY-MM-DD", on the wall clock of `tz`. */
  date: string;
  /** Since midnight. */
  seconds: number;
  tz: string;
  at: number;
}

export interface IcsDuration {
  /** Whole days, which a clock change makes longer or shorter. */
  days: number;
  ms: number;
}

/** Dates beyond it have five-digit years. */
const lastDate = '9999-12-30';
const maxDurationDays = 36_525;

const timePattern = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d)?(Z?))?$/;
const durationPattern = /^([+-]?)P(?!$)(?:(\d+)W)?(?:(\d+)D)?(?:T(?!$)(?:(\d+)H)?(?:(\d+)M)?(?:(\d+)S)?)?$/;

/** Nothing for what is no time, such as 30 February. `zone` holds for what names none. */
export function parseIcsTime(text: string, params: ContentLine['params'], zone: string): IcsTime | undefined {
  const match = timePattern.exec(text.trim());
  if (!match) return undefined;
  const [, year, month, day, hour, minute = '0', second = '0', utc] = match;
  const date = `${year}-${month}-${day}`;
  if (!isRealDate(Number(year), Number(month), Number(day))) return undefined;
  if (hour === undefined || params.get('VALUE') === 'DATE') return icsTimeOn(date, 0, zone, true);
  const seconds = Number(hour) * 3600 + Number(minute) * 60 + Number(second);
  if (seconds >= 86_400) return undefined;
  return icsTimeOn(date, seconds, utc ? 'UTC' : tzidZone(params.get('TZID'), zone), false);
}

export function icsTimeOn(date: string, seconds: number, tz: string, allDay: boolean): IcsTime {
  return { allDay, date, seconds, tz, at: instantOn(date, seconds, tz) };
}

/** When the clock of a zone shows that date and time. */
export function instantOn(date: string, seconds: number, tz: string): number {
  const rest = (seconds % 60) * secondMs;
  if (tz === 'UTC') return Date.parse(`${date}T00:00:00Z`) + seconds * secondMs;
  return localInstant(date, Math.floor(seconds / 60), tz) + rest;
}

export function laterDate(date: string, days: number): string {
  const left = (Date.parse(lastDate) - Date.parse(date)) / dayMs;
  return days >= left ? lastDate : addDays(date, days);
}

/** Nothing for what is no length of time, and for more than a century. */
export function parseIcsDuration(text: string): IcsDuration | undefined {
  const match = durationPattern.exec(text.trim());
  if (!match) return undefined;
  const [weeks = 0, days = 0, hours = 0, minutes = 0, seconds = 0] = match.slice(2).map((part = '0') => Number(part));
  const ms = hours * hourMs + minutes * minuteMs + seconds * secondMs;
  const allDays = weeks * 7 + days;
  if (allDays + ms / dayMs > maxDurationDays) return undefined;
  return match[1] === '-' ? { days: -allDays, ms: -ms } : { days: allDays, ms };
}

/** What names one occurrence of a series: the date of an all-day one, else its instant. */
export function occurrenceKey({ allDay, date, at }: IcsTime): string {
  return allDay ? date.replaceAll('-', '') : utcStamp(at);
}

/** "20250314T083000Z" */
export function utcStamp(at: number): string {
  return new Date(at).toISOString().replace(/\.\d+|[-:]/g, '');
}

function isRealDate(year: number, month: number, day: number): boolean {
  const date = new Date(Date.UTC(year, month - 1, day));
  return date.getUTCFullYear() === year && date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
}
