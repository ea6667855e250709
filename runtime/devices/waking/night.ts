import { defaultDay } from '../../../common/settings/defaults.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { addDays, clockMinutes, localDate, localInstant } from '../../../common/time/local-time.ts';

type Zoned = Pick<Settings, 'day' | 'profile'>;

/** When the night that is now ends; nothing by day. */
export function nightEnd(now: number, settings: Zoned): number | undefined {
  const today = localDate(now, settings.profile.timezone);
  const nights = [addDays(today, -1), today].map((date) => nightOf(date, settings));
  return nights.find(({ from, to }) => from <= now && now < to)?.to;
}

export function nextNight(now: number, settings: Zoned): number {
  const today = localDate(now, settings.profile.timezone);
  const { from } = nightOf(today, settings);
  return from > now ? from : nightOf(addDays(today, 1), settings).from;
}

/** The night that begins on that date. */
function nightOf(date: string, { day, profile }: Zoned): { from: number; to: number } {
  const start = minutesOf(day.workEnd, defaultDay.workEnd);
  const end = minutesOf(day.planAt, defaultDay.planAt);
  return {
    from: localInstant(date, start, profile.timezone),
    to: localInstant(end > start ? date : addDays(date, 1), end, profile.timezone),
  };
}

function minutesOf(text: string, usual: string): number {
  return clockMinutes(text) ?? clockMinutes(usual) ?? 0;
}
