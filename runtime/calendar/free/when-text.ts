import { clockTime, fullDateTime } from '../../../common/time/format-time.ts';
import { localDate } from '../../../common/time/local-time.ts';

/** "Wed 3 Jun 2026, 09:00–10:30" */
export function whenText(startAt: number, endAt: number, zone: string): string {
  const inOneDay = localDate(startAt, zone) === localDate(Math.max(startAt, endAt - 1), zone);
  const start = fullDateTime(startAt, zone);
  return inOneDay ? `${start}–${clockTime(endAt, zone)}` : `${start} – ${fullDateTime(endAt, zone)}`;
}
