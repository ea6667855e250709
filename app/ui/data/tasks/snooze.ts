import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { clockMinutes } from '../../../../common/time/local-time.ts';
import { timeOfDay } from '../../controls/time-texts.ts';

/** Before this hour, the night still belongs to the day before. */
const nightEndHour = 4;

function tomorrowAt(now: number, clock = '08:00'): number {
  const day = new Date(now);
  if (day.getHours() >= nightEndHour) day.setDate(day.getDate() + 1);
  return day.setHours(0, clockMinutes(clock) ?? 480, 0, 0);
}

export function snoozePresets(now: number, clock?: string): { label: string; until: number }[] {
  const tomorrow = tomorrowAt(now, clock);
  return [
    { label: 'In 10 minutes', until: now + 10 * minuteMs },
    { label: 'In 1 hour', until: now + hourMs },
    { label: `Tomorrow ${timeOfDay(tomorrow)}`, until: tomorrow },
  ];
}
