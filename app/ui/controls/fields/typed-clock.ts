import { clockMinutes } from '../../../../common/time/local-time.ts';

/** "08:00" for "8", "8:00", "8.00" and "0800"; nothing for what is no time of day. */
export function typedClock(text: string): string | undefined {
  const [, hours = '', minutes = '00'] = /^(\d{1,2})(?:[:.h ]?(\d\d))?$/.exec(text.trim()) ?? [];
  const clock = `${hours.padStart(2, '0')}:${minutes}`;
  return hours && clockMinutes(clock) !== undefined ? clock : undefined;
}
