// Local dates are texts "YYYY-MM-DD", times of day are minutes since midnight. No zone means the system's.
import { dayMs, minuteMs } from './durations.ts';
import { zoneFormatter } from './zone.ts';

/** Dates beyond it have five-digit years. */
const farthest = Date.UTC(9999, 0);

export interface LocalParts {
  date: string;
  minutes: number;
  /** 0 is Sunday. */
  weekday: number;
}

export function localParts(at: number, zone: string | undefined): LocalParts {
  const parts: Partial<Record<Intl.DateTimeFormatPartTypes, string>> = {};
  for (const { type, value } of zoneFormatter(zone).formatToParts(at)) parts[type] = value;
  const date = `${parts.year?.padStart(4, '0')}-${parts.month}-${parts.day}`;
  return { date, minutes: Number(parts.hour) * 60 + Number(parts.minute), weekday: weekdayOf(date) };
}

export function localDate(at: number, zone: string | undefined): string {
  return localParts(at, zone).date;
}

/** When the zone's wall clock shows that date and time; a time that a clock change skips lies after the gap. */
export function localInstant(date: string, minutes: number, zone: string | undefined): number {
  const wall = utcMidnight(date) + minutes * minuteMs;
  const first = wall - offsetAt(wall, zone);
  const second = wall - offsetAt(first, zone);
  return first === second || second + offsetAt(second, zone) === wall ? second : Math.max(first, second);
}

/** So many intervals later. Those of whole days keep the time on the zone's clock when that changes. */
export function laterBy(at: number, intervalMs: number, zone: string | undefined, count = 1): number {
  const later = at + intervalMs * count;
  if (intervalMs % dayMs !== 0 || Math.abs(later) > farthest) return later;
  const { date, minutes } = localParts(at, zone);
  const withinMinute = at - Math.floor(at / minuteMs) * minuteMs;
  return localInstant(addDays(date, (intervalMs / dayMs) * count), minutes, zone) + withinMinute;
}

export function addDays(date: string, days: number): string {
  return new Date(utcMidnight(date) + days * dayMs).toISOString().slice(0, 10);
}

export function weekdayOf(date: string): number {
  return new Date(utcMidnight(date)).getUTCDay();
}

/** The minutes of a text from "00:00" to "23:59". */
export function clockMinutes(text: unknown): number | undefined {
  const match = typeof text === 'string' ? /^([01]\d|2[0-3]):([0-5]\d)$/.exec(text) : null;
  return match ? Number(match[1]) * 60 + Number(match[2]) : undefined;
}

function utcMidnight(date: string): number {
  return Date.parse(`${date}T00:00:00Z`);
}

/** How far the zone's clocks are ahead of UTC. */
export function offsetAt(at: number, zone: string | undefined): number {
  const { date, minutes } = localParts(at, zone);
  return utcMidnight(date) + minutes * minuteMs - Math.floor(at / minuteMs) * minuteMs;
}
