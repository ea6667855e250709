import { dropUndefined } from '../../../../common/columns.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { addDays, clockMinutes, laterBy, localInstant } from '../../../../common/time/local-time.ts';
import type { ScheduleForm } from './schedule-form.ts';
import { isDateText, parseLocalDateTime, scheduleUnits } from './schedule-form.ts';

/** A soft error is a hint at what is still to be typed. */
type FormProblem = { error: string; soft?: true; spec?: undefined };
export type FormResult = { spec: ScheduleSpec; error?: undefined; soft?: undefined } | FormProblem;

export function scheduleFromForm(form: ScheduleForm, now: number): FormResult {
  const result = form.kind === 'once' ? onceOf(form, now) : repeatOf(form, now);
  return result.spec ? { spec: dropUndefined({ ...result.spec, tz: form.tz, catchUp: 'once' }) } : result;
}

function onceOf({ date, time, tz }: ScheduleForm, now: number): FormResult {
  const at = parseLocalDateTime(`${date}T${time}`, tz);
  if (at === undefined) return { error: 'Pick a date and a time.' };
  return at > now ? { spec: { at } } : { error: 'Pick a time in the future.' };
}

function repeatOf(form: ScheduleForm, now: number): FormResult {
  const { start, end, tz } = form;
  const at = parseLocalDateTime(start, tz);
  if (start && at === undefined) return { error: 'Pick a start date and time, or clear it.' };
  if (end && !isDateText(end)) return { error: 'Pick an end date, or clear it.' };
  const until = end ? localInstant(addDays(end, 1), 0, tz) - 1 : undefined;
  if (until !== undefined && until <= now) return { error: 'The end date has passed.' };
  if (until !== undefined && at !== undefined && at > until) return { error: 'The end is before the start.' };
  const rule = rules[form.repeat](form, now);
  return rule.spec ? { spec: { ...rule.spec, at: at ?? rule.spec.at, until } } : rule;
}

const rules: Record<ScheduleForm['repeat'], (form: ScheduleForm, now: number) => FormResult> = {
  every({ every, unit, tz }, now) {
    const everyMs = /^\d{1,5}$/.test(every.trim()) ? Number(every) * scheduleUnits[unit] : 0;
    if (!everyMs) return { error: 'Enter how often: a whole number, 1 or more.' };
    return { spec: { everyMs, at: Math.round(laterBy(now, everyMs, tz) / minuteMs) * minuteMs } };
  },
  days({ clock, days }) {
    const picked = [...new Set(days)].sort();
    if (clockMinutes(clock) === undefined) return { error: 'Pick a time.' };
    if (picked.length === 0) return { error: 'Pick at least one day.' };
    return { spec: { times: [clock], days: picked.length < 7 ? picked : undefined } };
  },
  month({ clock, monthDay }) {
    const minutes = clockMinutes(clock);
    if (minutes === undefined) return { error: 'Pick a time.' };
    return { spec: { cron: `${minutes % 60} ${Math.floor(minutes / 60)} ${monthDay} * *` } };
  },
  cron({ cron }) {
    const fields = cron.match(/\S+/g);
    if (!fields) return { error: 'Enter a cron rule: minute hour day month weekday, e.g. 0 9 * * 1.', soft: true };
    if (fields.length < 5 || fields.length > 6)
      return { error: 'A cron rule has 5 fields: minute hour day month weekday.' };
    return { spec: { cron: fields.join(' ') } };
  },
};
