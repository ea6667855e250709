import { addDays, clockMinutes, localDate, localInstant, localParts } from './local-time.ts';

/** Anything that may have a time and a length, such as a to-do. */
export interface Timed {
  at?: number;
  minutes?: number;
}

const defaultDayStart = 8 * 60;

/** An item at local midnight without a length names a day, not a time. */
export function isDayOnly({ at, minutes }: Timed, zone: string | undefined): boolean {
  return at !== undefined && minutes === undefined && localParts(at, zone).minutes === 0;
}

/** When the item is due: a day-only one at the start ("HH:MM") of its day. */
export function effectiveAt(item: Timed & { at: number }, zone: string | undefined, dayStart?: string): number;
export function effectiveAt(item: Timed, zone: string | undefined, dayStart?: string): number | undefined;
export function effectiveAt(item: Timed, zone: string | undefined, dayStart?: string): number | undefined {
  if (item.at === undefined || !isDayOnly(item, zone)) return item.at;
  return startOfDay(localDate(item.at, zone), zone, dayStart);
}

export function nextDayStart(after: number, zone: string | undefined, dayStart?: string): number {
  const today = localDate(after, zone);
  const todays = startOfDay(today, zone, dayStart);
  return todays > after ? todays : startOfDay(addDays(today, 1), zone, dayStart);
}

function startOfDay(date: string, zone: string | undefined, dayStart: string | undefined): number {
  return localInstant(date, clockMinutes(dayStart) ?? defaultDayStart, zone);
}
