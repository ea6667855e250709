// Times as agents and the person read them. `reference` counts as now: only another year than its own is shown.
import { isDayOnly, type Timed } from './day-start.ts';
import { hoursAndMinutes, twoDigits } from './durations.ts';
import { localDate, localParts } from './local-time.ts';
import { shortWeekdayNames } from './week.ts';

const monthNames = 'Jan Feb Mar Apr May Jun Jul Aug Sept Oct Nov Dec'.split(' ');

/** "09:05" */
export function clockTime(at: number, zone: string | undefined): string {
  return hoursAndMinutes(localParts(at, zone).minutes);
}

/** "09:05:07" */
export function clockTimeWithSeconds(at: number, zone: string | undefined): string {
  return `${clockTime(at, zone)}:${twoDigits(new Date(at).getUTCSeconds())}`;
}

/** "2025-02-03 09:05" */
export function dateAndTime(at: number, zone: string | undefined): string {
  return `${localDate(at, zone)} ${clockTime(at, zone)}`;
}

/** "3 Feb", "3 Feb 2024" */
export function dayMonth(at: number, zone: string | undefined, reference = at): string {
  const [year, month, day] = localDate(at, zone).split('-');
  const text = `${Number(day)} ${monthNames[Number(month) - 1]}`;
  return year === localYear(reference, zone) ? text : `${text} ${year}`;
}

/** "Mon 3 Feb", "Mon 3 Feb 2024" */
export function dayLabel(at: number, zone: string | undefined, reference: number): string {
  return `${shortWeekdayNames[localParts(at, zone).weekday]} ${dayMonth(at, zone, reference)}`;
}

/** "Mon 3 Feb 09:05" */
export function dayAndTime(at: number, zone: string | undefined, reference: number): string {
  return `${dayLabel(at, zone, reference)} ${clockTime(at, zone)}`;
}

/** "Mon 3 Feb 2025, 09:05" */
export function fullDateTime(at: number, zone: string | undefined): string {
  return `${dayLabel(at, zone, at)} ${localYear(at, zone)}, ${clockTime(at, zone)}`;
}

/** "3 Feb 09:05", "3 Feb 2024 09:05": also for what is still read on other days */
export function dayMonthTime(at: number, zone: string | undefined, reference: number): string {
  return `${dayMonth(at, zone, reference)} ${clockTime(at, zone)}`;
}

/** "09:05" on the reference's day, else "3 Feb 09:05" */
export function timeOrDayTime(at: number, zone: string | undefined, reference: number): string {
  const isThatDay = localDate(at, zone) === localDate(reference, zone);
  return isThatDay ? clockTime(at, zone) : dayMonthTime(at, zone, reference);
}

/** "Mon 3 Feb 09:05", "Mon 3 Feb, no time" */
export function whenLabel(item: Timed & { at: number }, zone: string | undefined, reference: number): string {
  return isDayOnly(item, zone)
    ? `${dayLabel(item.at, zone, reference)}, no time`
    : dayAndTime(item.at, zone, reference);
}

function localYear(at: number, zone: string | undefined): string | undefined {
  return localDate(at, zone).split('-')[0];
}
