import { clockTime, fullDateTime } from '../../../common/time/format-time.ts';
import { localDate, localInstant } from '../../../common/time/local-time.ts';

/** "Wed 3 Jun 2026, 09:00–10:30" */
export function whenText(startAt: number, endAt: number, zone: string): string {
  const inOneDay = localDate(startAt, zone) === localDate(Math.max(startAt, endAt - 1), zone);
  const start = fullDateTime(startAt, zone);
  return inOneDay ? `${start}–${clockTime(endAt, zone)}` : `${start} – ${fullDateTime(endAt, zone)}`;
}

/** "Fri 15 Jan 2027, all day" or "Fri 15 Jan 2027 – Mon 18 Jan 2027, all day" */
export function wholeDaysText(firstDate: string, lastDate: string): string {
  const dayOf = (date: string) => fullDateTime(localInstant(date, 0, 'UTC'), 'UTC').split(',')[0];
  return firstDate === lastDate ? `${dayOf(firstDate)}, all day` : `${dayOf(firstDate)} – ${dayOf(lastDate)}, all day`;
}
