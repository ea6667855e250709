import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { hoursAndMinutes } from '../../../../common/time/durations.ts';
import { clockTime, dayAndTime, dayLabel, weekdayNames } from '../../../../common/time/format-time.ts';
import { addDays, localDate } from '../../../../common/time/local-time.ts';
import { fullWeekdayNames, intervalParts, isRepeatSpec, mondayFirstDays } from './schedule-form.ts';

interface PhraseOptions {
  tz?: string;
  now?: number;
}

/** "tomorrow at 09:00", "every weekday at 09:00 until Fri 7 Mar" */
export function schedulePhrase(
  spec: ScheduleSpec,
  { tz = spec.tz ?? 'UTC', now = Date.now() }: PhraseOptions = {},
): string {
  const { at, until, window, maxRuns, except, everyMs } = spec;
  if (!isRepeatSpec(spec)) return at === undefined ? 'never' : oncePhrase(at, tz, now);
  return presentTexts([
    rulePhrase(spec),
    window && ` between ${window.from}–${window.to}`,
    at !== undefined && at > now && everyMs === undefined && ` from ${edgeDateTimeText(at, tz, now, 'start')}`,
    until !== undefined && ` until ${edgeDateTimeText(until, tz, now, 'end')}`,
    maxRuns !== undefined && `, ${maxRuns} runs in all`,
    except !== undefined && except.length > 0 && `, skipping ${countOf(except.length, 'date')}`,
  ]).join('');
}

/** The phrase as a sentence of its own. */
export function scheduleRuleText(spec: ScheduleSpec, options?: PhraseOptions): string {
  return schedulePhrase(spec, options).replace(/^./, (first) => first.toUpperCase());
}

/** A block may give its repeat in words or as a spec. */
export function scheduleSpecText(repeat: string | ScheduleSpec): string {
  if (typeof repeat === 'string') return repeat;
  return isRepeatSpec(repeat) ? schedulePhrase(repeat) : '';
}

/** A cron rule that says no more than a time of day and weekdays. */
export function simpleCron(rule: string): { times: string[]; days?: number[] } | undefined {
  const match = /^(\d\d?)\s+(\d\d?)\s+\*\s+\*\s+(?:\*|([0-7])-([0-7])|([0-7](?:,[0-7])*))$/.exec(rule.trim());
  if (!match) return undefined;
  const [, minute, hour, from, to, list] = match;
  if (Number(minute) > 59 || Number(hour) > 23 || Number(from) > Number(to)) return undefined;
  const times = [hoursAndMinutes(Number(hour) * 60 + Number(minute))];
  const days = from ? [0, 1, 2, 3, 4, 5, 6, 7].slice(Number(from), Number(to) + 1) : list?.split(',').map(Number);
  return days ? { times, days: [...new Set(days.map((day) => day % 7))].sort() } : { times };
}

function oncePhrase(at: number, tz: string, now: number): string {
  const [date, today] = [localDate(at, tz), localDate(now, tz)];
  const near = date === today ? 'today' : date === addDays(today, 1) && 'tomorrow';
  return `${near || `on ${dayLabel(at, tz, now)}`} at ${clockTime(at, tz)}`;
}

function rulePhrase(spec: ScheduleSpec): string {
  if (spec.everyMs !== undefined) return `${intervalText(spec.everyMs)} ${daysText(spec.days, 'interval')}`.trim();
  const { times, days } = (spec.cron === undefined ? spec : simpleCron(spec.cron)) ?? {};
  return times ? `${daysText(days, 'time')} at ${times.join(', ')}` : `on the cron rule ${spec.cron}`;
}

function intervalText(ms: number): string {
  const { n, unit } = intervalParts(ms);
  return n === 1 ? `every ${unit.slice(0, -1)}` : `every ${n} ${unit}`;
}

function daysText(days: readonly number[] | undefined, of: 'time' | 'interval'): string {
  const picked = mondayFirstDays.filter((day) => days?.includes(day));
  if (picked.length % 7 === 0) return of === 'time' ? 'every day' : '';
  const key = picked.join('');
  const name = picked.length === 1 ? fullWeekdayNames[Number(key)] : { 12345: 'weekday', 60: 'weekend' }[key];
  if (name) return of === 'time' ? `every ${name}` : `on ${name}s`;
  return `on ${picked.map((day) => weekdayNames[day]).join(', ')}`;
}

/** The time is left out where it is the day's own edge. */
function edgeDateTimeText(at: number, tz: string, now: number, edge: 'start' | 'end'): string {
  return clockTime(at, tz) === (edge === 'start' ? '00:00' : '23:59') ? dayLabel(at, tz, now) : dayAndTime(at, tz, now);
}
