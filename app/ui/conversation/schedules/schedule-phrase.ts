import { cronWords, daysText } from '../../../../common/schedules/repeat-words.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { clockTime, dayAndTime, dayLabel } from '../../../../common/time/format-time.ts';
import { addDays, localDate } from '../../../../common/time/local-time.ts';
import { intervalParts, isRepeatSpec } from './schedule-form.ts';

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

function oncePhrase(at: number, tz: string, now: number): string {
  const [date, today] = [localDate(at, tz), localDate(now, tz)];
  const near = date === today ? 'today' : date === addDays(today, 1) && 'tomorrow';
  return `${near || `on ${dayLabel(at, tz, now)}`} at ${clockTime(at, tz)}`;
}

function rulePhrase(spec: ScheduleSpec): string {
  if (spec.everyMs !== undefined) return `${intervalText(spec.everyMs)} ${daysText(spec.days, 'interval')}`.trim();
  if (spec.cron !== undefined) return cronWords(spec.cron) ?? `on the cron rule ${spec.cron}`;
  return `${daysText(spec.days, 'time')} at ${spec.times?.join(', ')}`;
}

function intervalText(ms: number): string {
  const { n, unit } = intervalParts(ms);
  return n === 1 ? `every ${unit.slice(0, -1)}` : `every ${n} ${unit}`;
}

/** The time is left out where it is the day's own edge. */
function edgeDateTimeText(at: number, tz: string, now: number, edge: 'start' | 'end'): string {
  return clockTime(at, tz) === (edge === 'start' ? '00:00' : '23:59') ? dayLabel(at, tz, now) : dayAndTime(at, tz, now);
}
