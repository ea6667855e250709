import type { TimeSpan } from '../../common/records/calendar-entry.ts';
import { addDays, localDate } from '../../common/time/local-time.ts';

/** The first date of an all-day entry, and the one after its last. */
export function allDayDates({ startAt, endAt }: TimeSpan, zone: string): [first: string, end: string] {
  const [first, last] = [localDate(startAt, zone), localDate(endAt, zone)];
  return [first, last > first ? last : addDays(first, 1)];
}
