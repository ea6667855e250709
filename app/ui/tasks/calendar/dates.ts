import { dayMs } from '../../../../common/time/durations.ts';
import { addDays } from '../../../../common/time/local-time.ts';
import { startOfWeek } from '../../../../common/time/week.ts';

// Dates are texts such as "2026-03-04".

export function datesFrom(first: string, count: number): string[] {
  return Array.from({ length: count }, (_, day) => addDays(first, day));
}

/** The first day of the month that lies so many months away. */
export function monthStart(date: string, months = 0): string {
  const first = new Date(`${date.slice(0, 7)}-01`);
  first.setUTCMonth(first.getUTCMonth() + months);
  return first.toISOString().slice(0, 10);
}

/** The whole weeks that hold a month. */
export function monthGrid(month: string): string[] {
  const first = startOfWeek(month);
  const days = (Date.parse(monthStart(month, 1)) - Date.parse(first)) / dayMs;
  return datesFrom(first, Math.ceil(days / 7) * 7);
}

export function dayNumber(date: string): number {
  return Number(date.slice(8));
}

const format = (options: Intl.DateTimeFormatOptions) => {
  const formatter = new Intl.DateTimeFormat('en-GB', { ...options, timeZone: 'UTC' });
  return (date: string) => formatter.format(new Date(date));
};

export const longDate = format({ weekday: 'long', day: 'numeric', month: 'long' });
export const dayAndMonth = format({ day: 'numeric', month: 'long' });
export const monthName = format({ month: 'long' });
export const monthAndYear = format({ month: 'long', year: 'numeric' });

/** What stands above a day of the calendar, as a grid or as a list, or above the week that begins with it. */
export function calendarHead(first: string, span: 'day' | 'week' = 'day'): string {
  return span === 'week' ? `Week of ${dayAndMonth(first)}` : longDate(first);
}
