import type { JsonObject } from '../../../../../../common/json.ts';
import { trimmed } from '../../../../../../common/json.ts';
import { minuteMs } from '../../../../../../common/time/durations.ts';

const dayNames = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

/** The words that follow "Every". */
export function routineWhen({ times, everyMs, cron, days }: JsonObject): string {
  const onDays = Array.isArray(days) && days.length > 0 ? ` (${days.map(dayName).join(', ')})` : '';
  if (Array.isArray(times) && times.length > 0) return `day at ${times.join(', ')}${onDays}`;
  if (typeof everyMs === 'number') return `${interval(Math.round(everyMs / minuteMs))}${onDays}`;
  return trimmed(cron) ? cronWhen(trimmed(cron), onDays) : 'time it was set for';
}

function interval(minutes: number): string {
  if (minutes > 0 && minutes % 1440 === 0) return `${minutes / 1440} day(s)`;
  return minutes > 0 && minutes % 60 === 0 ? `${minutes / 60} h` : `${minutes} min`;
}

function cronWhen(cron: string, onDays: string): string {
  const [, minute, hour, weekday] = /^(\d+)\s+(\d+)\s+\*\s+\*\s+(\*|1-5|\d)$/.exec(cron) ?? [];
  if (!minute || !hour) return `time of "${cron}"`;
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
  if (weekday === '*') return `day at ${time}${onDays}`;
  return `${weekday === '1-5' ? 'weekday' : dayName(weekday)} at ${time}`;
}

function dayName(day: unknown): string | undefined {
  return dayNames[Number(day) % 7];
}
