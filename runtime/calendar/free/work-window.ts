import { clockMinutes, localInstant } from '../../../common/time/local-time.ts';

export interface WorkingHours {
  /** "HH:MM" */
  start: string;
  end: string;
}

const usualStart = 8 * 60;
const usualEnd = 20 * 60;
const midnight = 24 * 60;

/** The working time of a local date. Hours that end before they start last until midnight. */
export function workWindow({ start, end }: WorkingHours, date: string, zone: string): { from: number; to: number } {
  const startMinute = clockMinutes(start) ?? usualStart;
  const endMinute = clockMinutes(end) ?? usualEnd;
  return {
    from: localInstant(date, startMinute, zone),
    to: localInstant(date, endMinute > startMinute ? endMinute : midnight, zone),
  };
}
