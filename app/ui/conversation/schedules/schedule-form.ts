import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { lastInstant } from '../../../../common/schedules/schedule-spec.ts';
import { dayMs, hourMs, minuteMs, weekMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { addDays, clockMinutes, localDate, localInstant, localParts } from '../../../../common/time/local-time.ts';

export const scheduleUnits = { minutes: minuteMs, hours: hourMs, days: dayMs, weeks: weekMs };
export type ScheduleUnit = keyof typeof scheduleUnits;
export const scheduleUnitNames: ScheduleUnit[] = ['minutes', 'hours', 'days', 'weeks'];

export const monthDays = [...Array.from({ length: 28 }, (_, day) => String(day + 1)), 'L'];

/** What the person has picked, as the fields hold it. Dates and times are those of `tz`. */
export interface ScheduleForm {
  kind: 'once' | 'repeat';
  date: string;
  time: string;
  repeat: 'days' | 'month' | 'every' | 'cron';
  every: string;
  unit: ScheduleUnit;
  /** 0 is Sunday. */
  days: number[];
  /** 1 to 28, which every month has, or "L" for its last one. */
  monthDay: string;
  clock: string;
  cron: string;
  /** "YYYY-MM-DDTHH:MM", or empty. */
  start: string;
  /** The last day, or empty. */
  end: string;
  tz: string;
}

/** Once, an hour from now. */
export function nowScheduleForm(now: number, tz: string): ScheduleForm {
  const repeat = {
    every: '1',
    days: [0, 1, 2, 3, 4, 5, 6],
    monthDay: '1',
    clock: '09:00',
    cron: '',
    start: '',
    end: '',
  };
  return { kind: 'once', ...dateAndTime(now + hourMs, tz), repeat: 'days', unit: 'hours', ...repeat, tz };
}

/** Equal for two forms that say the same. */
export function scheduleFormKey(form: ScheduleForm): string {
  const { kind, date, time, repeat, every, unit, days, monthDay, clock, cron, start, end, tz } = form;
  return JSON.stringify([
    kind,
    date,
    time,
    repeat,
    every.trim(),
    unit,
    days.toSorted(),
    monthDay,
    clock,
    cron.trim(),
    start,
    end,
    tz,
  ]);
}

export function schedulePresets(now: number, tz: string) {
  const { date: today, minutes, weekday } = localParts(now, tz);
  const untilMonday = 2 + ((6 - weekday) % 7);
  return [
    { key: 'hour', label: 'In 1 hour', ...dateAndTime(now + hourMs, tz), disabled: false },
    { key: 'evening', label: 'Today 18:00', date: today, time: '18:00', disabled: minutes >= 18 * 60 },
    { key: 'tomorrow', label: 'Tomorrow 09:00', date: addDays(today, 1), time: '09:00', disabled: false },
    { key: 'monday', label: 'Next Monday 09:00', date: addDays(today, untilMonday), time: '09:00', disabled: false },
  ];
}

/** An interval in the largest unit that divides it. */
export function intervalParts(ms: number): { n: number; unit: ScheduleUnit } {
  const unit = scheduleUnitNames.findLast((name) => ms % scheduleUnits[name] === 0) ?? 'minutes';
  return { n: Math.max(1, Math.round(ms / scheduleUnits[unit])), unit };
}

export function isRepeatSpec({ cron, everyMs, times }: ScheduleSpec): boolean {
  return cron !== undefined || everyMs !== undefined || times !== undefined;
}

export function dateAndTime(at: number, tz: string): { date: string; time: string } {
  return { date: localDate(at, tz), time: clockTime(at, tz) };
}

export function localDateTimeText(at: number, tz: string): string {
  return `${localDate(at, tz)}T${clockTime(at, tz)}`;
}

/** Nothing for a moment that the zone does not have: 30 February, or the hour that the clocks skip. */
export function parseLocalDateTime(text: string, tz: string): number | undefined {
  const [date = '', time] = text.split('T');
  const minutes = clockMinutes(time);
  if (!isDateText(date) || minutes === undefined) return undefined;
  const at = localInstant(date, minutes, tz);
  return localDateTimeText(at, tz) === text ? at : undefined;
}

export function isDateText(text: string): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(text) && Date.parse(text) < lastInstant && addDays(text, 0) === text;
}
