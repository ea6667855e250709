import { cronWords, daysText } from '../../../../common/schedules/repeat-words.ts';
import type { ScheduleSpec, SpecWords } from '../../../../common/schedules/schedule-spec.ts';
import { isRepeatSpec, specText } from '../../../../common/schedules/schedule-spec.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { dayMs, hourMs, minuteMs, weekMs } from '../../../../common/time/durations.ts';
import { clockTime, dayAndTime, dayLabel } from '../../../../common/time/format-time.ts';
import { addDays, localDate } from '../../../../common/time/local-time.ts';
import { resolveZone } from '../../../../common/time/zone.ts';
import { zoneCity } from '../../data/zone-names.ts';

export const scheduleUnits = { minutes: minuteMs, hours: hourMs, days: dayMs, weeks: weekMs };
export type ScheduleUnit = keyof typeof scheduleUnits;
export const scheduleUnitNames = Object.keys(scheduleUnits) as ScheduleUnit[];

/** `here`: the zone of the clock that the person looks at. */
interface PhraseContext {
  tz: string;
  here: string;
  now: number;
}

/** For people. */
const words: SpecWords<PhraseContext> = {
  everyMs: (ms, { days }) => joined(' ', [intervalText(ms), daysText(days, 'interval')]),
  cron: (rule, { days }) =>
    joined(', only ', [cronWords(rule) ?? `on the cron rule ${rule}`, daysText(days, 'interval')]),
  times: (times, { days }) => `${daysText(days, 'time')} at ${times.join(', ')}`,
  days: 'unsaid',
  window: ({ from, to }) => ` between ${from}–${to}`,
  at: (at, { everyMs }, { tz, now }) =>
    at > now && everyMs === undefined && ` from ${edgeDateTimeText(at, tz, now, 'start')}`,
  until: (until, _, { tz, now }) => ` until ${edgeDateTimeText(until, tz, now, 'end')}`,
  maxRuns: (count) => `, ${count} runs in all`,
  except: ({ length }) => length > 0 && `, skipping ${countOf(length, 'date')}`,
  catchUp: 'unsaid',
  // A bare interval is the same on all clocks.
  tz: (_, { everyMs, days, window, until }, context) =>
    (everyMs === undefined || days || window || until !== undefined) && foreignZone(context),
};

/** "tomorrow at 09:00", "every weekday at 09:00 until Fri 7 Mar" */
export function schedulePhrase(spec: ScheduleSpec, here: string, now = Date.now()): string {
  const context = { tz: resolveZone(spec.tz ?? here), here, now };
  if (isRepeatSpec(spec)) return specText(spec, words, context);
  return spec.at === undefined ? 'never' : oncePhrase(spec.at, context);
}

/** The phrase as a sentence of its own. */
export function scheduleRuleText(spec: ScheduleSpec): string {
  return schedulePhrase(spec, resolveZone()).replace(/^./, (first) => first.toUpperCase());
}

/** A block may give its repeat in words or as a spec. */
export function scheduleSpecText(repeat: string | ScheduleSpec): string {
  if (typeof repeat === 'string') return repeat;
  return isRepeatSpec(repeat) ? schedulePhrase(repeat, resolveZone()) : '';
}

function oncePhrase(at: number, context: PhraseContext): string {
  const { tz, now } = context;
  const [date, today] = [localDate(at, tz), localDate(now, tz)];
  const near = date === today ? 'today' : date === addDays(today, 1) && 'tomorrow';
  return `${near || `on ${dayLabel(at, tz, now)}`} at ${clockTime(at, tz)}${foreignZone(context)}`;
}

/** Named where its clocks show another time, in summer or in winter. */
function foreignZone({ tz, here, now }: PhraseContext): string {
  const isOther = [now, now + 26 * weekMs].some((at) => clockTime(at, tz) !== clockTime(at, here));
  return isOther ? `, ${zoneCity(tz)} time` : '';
}

function intervalText(ms: number): string {
  const { n, unit } = intervalParts(ms);
  return n === 1 ? `every ${unit.slice(0, -1)}` : `every ${n} ${unit}`;
}

/** The time is left out where it is the day's own edge. */
function edgeDateTimeText(at: number, tz: string, now: number, edge: 'start' | 'end'): string {
  return clockTime(at, tz) === (edge === 'start' ? '00:00' : '23:59') ? dayLabel(at, tz, now) : dayAndTime(at, tz, now);
}

/** An interval in the largest unit that divides it. */
export function intervalParts(ms: number): { n: number; unit: ScheduleUnit } {
  const unit = scheduleUnitNames.findLast((name) => ms % scheduleUnits[name] === 0) ?? 'minutes';
  return { n: Math.max(1, Math.round(ms / scheduleUnits[unit])), unit };
}
