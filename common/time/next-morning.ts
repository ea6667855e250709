import { addDays, localDate, localInstant } from './local-time.ts';

/** 09:00 of the next day. */
export function nextMorning(now: number, zone: string | undefined): number {
  return localInstant(addDays(localDate(now, zone), 1), 9 * 60, zone);
}
