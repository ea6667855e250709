// Weekdays are numbers, as in `LocalParts`: 0 is Sunday.
import { addDays, localParts, weekdayOf } from './local-time.ts';

export const weekdayNames = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');
/** "Mon" */
export const shortWeekdayNames = weekdayNames.map((name) => name.slice(0, 3));

/** In their order: a week starts on Monday. */
export const weekdays = [1, 2, 3, 4, 5, 6, 0];

export function startOfWeek(date: string): string {
  return addDays(date, -weekdays.indexOf(weekdayOf(date)));
}

/** "Monday" */
export function weekdayName(at: number, zone: string | undefined): string {
  return weekdayNames[localParts(at, zone).weekday] ?? '';
}
