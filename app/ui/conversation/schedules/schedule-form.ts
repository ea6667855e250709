import { dropUndefined } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import { isGiven } from '../../../../common/json.ts';
import type { Schedule } from '../../../../common/records/schedule.ts';
import { monthDays } from '../../../../common/schedules/repeat-words.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { isRepeatSpec, lastInstant } from '../../../../common/schedules/schedule-spec.ts';
import { hourMs, hoursAndMinutes, minuteMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import {
  addDays,
  clockMinutes,
  laterBy,
  localDate,
  localInstant,
  localParts,
} from '../../../../common/time/local-time.ts';
import { startOfWeek } from '../../../../common/time/week.ts';
import { intervalParts, type ScheduleUnit, scheduleUnits } from './schedule-phrase.ts';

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
  /** The `value` of one of `monthDays`. */
  monthDay: string;
  clock: string;
  cron: string;
  /** "YYYY-MM-DDTHH:MM", or empty. */
  start: string;
  /** The last day, or empty. */
  end: string;
  tz: string;
  /** The rule that it was opened from, or an empty one: what the fields don't show of it stays. */
  opened: ScheduleSpec;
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
  return { kind: 'once', ...dateAndTime(now + hourMs, tz), repeat: 'days', unit: 'hours', ...repeat, tz, opened: {} };
}

/** Equal for two forms that say the same. */
export function scheduleFormKey(form: ScheduleForm): string {
  const [every, cron, days] = [form.every.trim(), form.cron.trim(), form.days.toSorted()];
  return JSON.stringify(Object.entries({ ...form, every, cron, days }).sort());
}

export function schedulePresets(now: number, tz: string) {
  const { date: today, minutes } = localParts(now, tz);
  const tomorrow = addDays(today, 1);
  const monday = addDays(startOfWeek(tomorrow), 7);
  return [
    { key: 'hour', label: 'In 1 hour', ...dateAndTime(now + hourMs, tz), disabled: false },
    { key: 'evening', label: 'Today 18:00', date: today, time: '18:00', disabled: minutes >= 18 * 60 },
    { key: 'tomorrow', label: 'Tomorrow 09:00', date: tomorrow, time: '09:00', disabled: false },
    { key: 'monday', label: 'Next Monday 09:00', date: monday, time: '09:00', disabled: false },
  ];
}

/** A soft error is a hint at what is still to be typed. */
type FormProblem = { error: string; soft?: true; spec?: undefined };
type FormResult = { spec: ScheduleSpec; error?: undefined; soft?: undefined } | FormProblem;

export function scheduleFromForm(form: ScheduleForm, now: number): FormResult {
  const result = form.kind === 'once' ? onceOf(form, now) : repeatOf(form, now);
  const { tz, opened } = form;
  return result.spec ? { spec: dropUndefined({ ...result.spec, tz, catchUp: opened.catchUp ?? 'once' }) } : result;
}

function onceOf({ date, time, tz }: ScheduleForm, now: number): FormResult {
  const at = parseLocalDateTime(`${date}T${time}`, tz);
  if (at === undefined) return { error: 'Pick a date and a time.' };
  return at > now ? { spec: { at } } : { error: 'Pick a time in the future.' };
}

function repeatOf(form: ScheduleForm, now: number): FormResult {
  const { start, end, tz, opened } = form;
  const at = parseLocalDateTime(start, tz);
  if (start && at === undefined) return { error: 'Pick a start date and time, or clear it.' };
  if (end && !isDateText(end)) return { error: 'Pick an end date, or clear it.' };
  // The field shows its day alone.
  const isSameEnd = opened.until !== undefined && localDate(opened.until, tz) === end;
  const until = isSameEnd ? opened.until : end ? localInstant(addDays(end, 1), 0, tz) - 1 : undefined;
  if (until !== undefined && until <= now) return { error: 'The end date has passed.' };
  if (until !== undefined && at !== undefined && at > until) return { error: 'The end is before the start.' };
  const rule = rules[form.repeat](form, now);
  return rule.spec ? { spec: { ...rule.spec, at: at ?? rule.spec.at, until } } : rule;
}

const rules: Record<ScheduleForm['repeat'], (form: ScheduleForm, now: number) => FormResult> = {
  every({ every, unit, tz, opened }, now) {
    const everyMs = /^\d{1,5}$/.test(every.trim()) ? Number(every) * scheduleUnits[unit] : 0;
    if (!everyMs) return { error: 'Enter how often: a whole number, 1 or more.' };
    if (everyMs === opened.everyMs && (opened.at ?? now) < now) return { spec: { everyMs, at: opened.at } };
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
    const day = monthDays.find(({ value }) => value === monthDay);
    if (minutes === undefined) return { error: 'Pick a time.' };
    if (!day) return { error: 'Pick a day.' };
    return { spec: { cron: `${minutes % 60} ${Math.floor(minutes / 60)} ${day.cron}` } };
  },
  cron({ cron }) {
    const fields = cron.match(/\S+/g);
    if (!fields) return { error: 'Enter a cron rule: minute hour day month weekday, e.g. 0 9 * * 1.', soft: true };
    if (fields.length < 5 || fields.length > 6)
      return { error: 'A cron rule has 5 fields: minute hour day month weekday.' };
    return { spec: { cron: fields.join(' ') } };
  },
};

/** For a change or a copy. Nothing for a schedule that the form cannot show: it is kept as it is, or gets a new rule. */
export function formFromSchedule(spec: ScheduleSpec, now: number, zone: string): ScheduleForm | undefined {
  const { at, cron, everyMs, times, days, until, tz = zone, catchUp: _kept, ...others } = spec;
  // The form has no place for these, nor for an interval's weekdays and seconds: an edit would lose them.
  const lost = {
    window: isGiven(others.window),
    except: Boolean(others.except?.length),
    maxRuns: isGiven(others.maxRuns),
  } satisfies Record<keyof typeof others, boolean>;
  if (Object.values(lost).includes(true) || (days && !times) || (everyMs ?? 0) % minuteMs !== 0) return undefined;
  const blank = { ...nowScheduleForm(now, tz), opened: spec };
  if (!isRepeatSpec(spec)) return at === undefined ? undefined : { ...blank, ...dateAndTime(at, tz) };
  const start = at !== undefined && at > now ? localDateTimeText(at, tz) : '';
  const form: ScheduleForm = { ...blank, kind: 'repeat', start, end: until === undefined ? '' : localDate(until, tz) };
  if (cron !== undefined) return { ...form, ...(monthlyForm(cron) ?? { repeat: 'cron', cron }) };
  if (everyMs !== undefined) {
    const { n, unit } = intervalParts(everyMs);
    return { ...form, repeat: 'every', every: String(n), unit };
  }
  const [clock = '', another] = times ?? [];
  return another || clockMinutes(clock) === undefined ? undefined : { ...form, clock, days: days ?? form.days };
}

function monthlyForm(cron: string): Partial<ScheduleForm> | undefined {
  const [, minute, hour, rest] = /^(\d\d?) (\d\d?) (.+)$/.exec(cron) ?? [];
  const day = monthDays.find((day) => day.cron === rest);
  return day && { repeat: 'month', monthDay: day.value, clock: hoursAndMinutes(Number(hour) * 60 + Number(minute)) };
}

export function isEditableMessageSchedule(schedule: Schedule, now: number, zone: string): boolean {
  const { ownerId, kind, conversationId, spec } = schedule;
  return ownerId === humanId && kind === 'message' && Boolean(conversationId && formFromSchedule(spec, now, zone));
}

function dateAndTime(at: number, tz: string): { date: string; time: string } {
  return { date: localDate(at, tz), time: clockTime(at, tz) };
}

function localDateTimeText(at: number, tz: string): string {
  return `${localDate(at, tz)}T${clockTime(at, tz)}`;
}

/** Nothing for a moment that the zone does not have: 30 February, or the hour that the clocks skip. */
function parseLocalDateTime(text: string, tz: string): number | undefined {
  const [date = '', time] = text.split('T');
  const minutes = clockMinutes(time);
  if (!isDateText(date) || minutes === undefined) return undefined;
  const at = localInstant(date, minutes, tz);
  return localDateTimeText(at, tz) === text ? at : undefined;
}

function isDateText(text: string): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(text) && Date.parse(text) < lastInstant && addDays(text, 0) === text;
}
