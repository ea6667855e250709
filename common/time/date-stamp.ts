import { twoDigits } from './durations.ts';

/** The local time as "YYYY-MM-DD-HHMM", for the name of a file or folder. */
export function dateStamp(time: number, { seconds = false } = {}): string {
  const at = new Date(time);
  const day = `${at.getFullYear()}-${twoDigits(at.getMonth() + 1)}-${twoDigits(at.getDate())}`;
  return `${day}-${twoDigits(at.getHours())}${twoDigits(at.getMinutes())}${seconds ? twoDigits(at.getSeconds()) : ''}`;
}
