// A schedule as agents write it in their tools, and as they read it. Each step that takes it in gives its result or, as
// text, its problem.
import { is } from '../fields/is.ts';
import { isGiven, isPlainObject } from '../json.ts';
import { countOf } from '../text/cut-text.ts';
import { dayMs, hourMs, hoursAndMinutes, minuteMs } from '../time/durations.ts';
import { clockMinutes, laterBy, localInstant, localParts } from '../time/local-time.ts';
import { amountMs, namedDay, parseWhen, soleTimePhrase } from '../time/parse-when.ts';
import { shortWeekdayNames } from '../time/week.ts';
import { isValidZone } from '../time/zone.ts';
import { endOfDay, nextFire } from './next-fire.ts';
import { cronWords, monthDays } from './repeat-words.ts';
import { maxClockTimes, readScheduleSpec, type UncheckedSpec } from './schedule-fields.ts';
import {
  catchUpModes,
  isOnceSpec,
  type repeatRules,
  type ScheduleSpec,
  type SpecWords,
  specText,
} from './schedule-spec.ts';

const weekdayWords = shortWeekdayNames.map((name) => name.toLowerCase());

/** What no list of days says. */
const monthRules = monthDays
  .filter(({ value }) => Number.isNaN(Number(value)))
  .map(({ cron, name }) => `; "0 9 ${cron}" is the ${name} of every month`)
  .join('');

/** How often, as agents write it. */
export const repeatField = is
  .record({
    every: is.text().maybe().about('Interval: "30m", "2h", "1d", "2w".'),
    times: is
      .list(is.text(), maxClockTimes)
      .schema({ minItems: 1 })
      .maybe()
      .about('Clock times each day, e.g. ["09:00", "18:00"].'),
    days: is.list(is.oneOf(weekdayWords), 7).schema({ minItems: 1 }).maybe(),
    window: is.record({ from: is.text(), to: is.text() }).maybe().about('Only between from and to.'),
    cron: is.text().maybe().about(`5-field cron, local time${monthRules}.`),
    start: is.text().maybe().about('First run not before; default now.'),
    until: is.text().maybe().about('Last day or time.'),
    count: is.integer(1, 10_000).maybe().about('Runs in total.'),
    ifMissed: is.oneOf(catchUpModes).maybe().about('After the PC was off: once (default), all or skip.'),
  })
  .about('One of every, times or cron; days, window, start, until, count narrow it.');

/** What `repeatField` offers, as it arrives. */
type Repeat = { [Name in keyof ReturnType<(typeof repeatField)['read']>]?: unknown };

/** Of a single time. */
export const pastText = 'That time is in the past.';
const giveWhen = 'Give when: {"at": "<time>"} or {"repeat": {"every" | "times" | "cron": …}}.';
const interval = /^(?:every\s+)?(\d+(?:\.\d+)?)?\s*(m|mins?|minutes?|h|hrs?|hours?|d|days?|w|weeks?)$/i;
const unitsOfAdverbs: Record<string, string> = { hourly: 'hour', daily: 'day', weekly: 'week' };

export function scheduleFromInput(input: unknown, now: number, zone: string): ScheduleSpec | string {
  if (!isPlainObject(input) || isGiven(input.at) === isGiven(input.repeat)) return giveWhen;
  const tz = input.tz || zone;
  if (typeof tz !== 'string' || !isValidZone(tz)) return 'Unknown time zone.';
  if (isGiven(input.at)) return onceSpec(input.at, now, tz);
  return isPlainObject(input.repeat) ? repeatSpec(input.repeat, now, tz) : giveWhen;
}

function onceSpec(when: unknown, now: number, tz: string): ScheduleSpec | string {
  const at = parseWhen(when, now, tz);
  if (at === undefined) return `Cannot read the time "${when}".`;
  // As agents are told, a bare date means its first minute.
  const isDate = /^\d{4}-/.test(String(when).trim());
  const problem = isDate ? undefined : midnightProblem(when, at, now, tz);
  if (problem) return problem;
  return at < now - minuteMs ? pastText : { at, tz, catchUp: 'once' };
}

/** Whoever names a day alone doesn't mean its midnight, when it would come. */
function midnightProblem(written: unknown, at: number | undefined, now: number, tz: string): string | undefined {
  const day = typeof written === 'string' ? namedDay(written, now, tz) : undefined;
  return day && at === localInstant(day, 0, tz)
    ? `"${written}" names no clock time: give one, as in "tomorrow 9:00".`
    : undefined;
}

function repeatSpec(repeat: Repeat, now: number, tz: string): ScheduleSpec | string {
  const rule = readRule(repeat, now, tz);
  if (typeof rule === 'string') return rule;
  const limits = readLimits(repeat, now, tz);
  if (typeof limits === 'string') return limits;
  const spec = readScheduleSpec({ tz, ...rule, ...limits });
  return typeof spec === 'string' || nextFire(spec, now) !== undefined ? spec : 'That schedule never fires.';
}

function readRule(repeat: Repeat, now: number, tz: string): UncheckedSpec | string {
  const { times, cron, start } = repeat;
  const every = isGiven(times) && saysDays(repeat) ? undefined : repeat.every;
  const rules = [every, times, cron].filter(isGiven).length;
  if (rules > 1) return 'Use only one of "every", "times" and "cron".';
  if (rules === 0) return 'A repeat needs "every", "times" or "cron".';
  const startAt = parseWhen(start, now, tz);
  if (isGiven(start) && startAt === undefined) return `Cannot read the start "${start}".`;

  if (isGiven(every)) {
    const everyMs = readInterval(every);
    if (everyMs === undefined) return `Cannot read "every": "${every}" (use e.g. "30m", "2h", "1d", "2w").`;
    if (everyMs < minuteMs) return 'Repeat at most every minute.';
    const problem = everyMs >= dayMs ? midnightProblem(start, startAt, now, tz) : undefined;
    return problem ?? { everyMs, at: startAt ?? laterBy(now, everyMs, tz) };
  }
  const at = startAt !== undefined && startAt > now ? startAt : undefined;
  if (isGiven(cron)) return { cron: String(cron).trim(), at };
  const clockTimes = Array.isArray(times) ? times.map(readClockTime) : [undefined];
  if (clockTimes.includes(undefined)) return '"times" must be clock times like "09:00".';
  return { times: [...new Set(clockTimes)].sort(), at };
}

function readLimits(repeat: Repeat, now: number, tz: string): UncheckedSpec | string {
  const days = readDays(repeat.days);
  if (isGiven(repeat.days) && !days) return '"days" must be weekday names like "mon".';
  const until = readUntil(repeat.until, now, tz);
  if (isGiven(repeat.until) && until === undefined) return `Cannot read "until": "${repeat.until}".`;
  return {
    days,
    window: readWindow(repeat.window),
    until,
    maxRuns: repeat.count,
    catchUp: repeat.ifMissed ?? 'once',
    // Single days are left out by the person alone.
    except: undefined,
  } satisfies Record<Exclude<keyof ScheduleSpec, (typeof repeatRules)[number] | 'at' | 'tz'>, unknown>;
}

/** "Every day" beside clock times, and "every week" beside weekdays, is what these say already. */
function saysDays({ every, days }: Repeat): boolean {
  const ms = readInterval(every);
  return ms === dayMs || (ms === 7 * dayMs && isGiven(days));
}

function readInterval(written: unknown): number | undefined {
  const text = String(written).trim();
  const [, amount, unit = ''] = interval.exec(unitsOfAdverbs[text.toLowerCase()] ?? text) ?? [];
  // "m" alone may be a month, too.
  if (!amount && unit.length < 2) return undefined;
  const ms = Math.round(amountMs(amount ?? '1', unit));
  return Number.isFinite(ms) && ms > 0 ? ms : undefined;
}

/** "9:00" and "9 am" as "09:00". */
function readClockTime(text: unknown): string | undefined {
  const [, hour, minutes = '00', half] =
    /^(1[0-2]|0?[1-9])(?::(\d\d))?\s*([ap])\.?m\.?$/i.exec(String(text).trim()) ?? [];
  const onDial = half && `${(Number(hour) % 12) + (half.toLowerCase() === 'p' ? 12 : 0)}:${minutes}`;
  const time = (onDial ?? String(text).trim()).replace(/^\d:/, '0$&');
  return clockMinutes(time) === undefined ? undefined : time;
}

function readDays(names: unknown): number[] | undefined {
  if (!Array.isArray(names) || names.length === 0) return undefined;
  const days = names.map((name) => weekdayWords.indexOf(String(name).slice(0, 3).toLowerCase()));
  return days.includes(-1) ? undefined : [...new Set(days)].sort();
}

/** What is no clock time passes unchanged, to be refused with the rest of the rule. */
function readWindow(window: unknown): unknown {
  if (!isPlainObject(window)) return window;
  return { from: readClockTime(window.from) ?? window.from, to: readClockTime(window.to) ?? window.to };
}

/** A day without a time counts to its end. */
function readUntil(value: unknown, now: number, zone: string): number | undefined {
  const phrase = typeof value === 'string' ? soleTimePhrase(value.trim(), now, zone) : undefined;
  return phrase?.allDay ? endOfDay(phrase.at, zone) : parseWhen(value, now, zone);
}

const wholeUnits = [
  ['w', 7 * dayMs],
  ['d', dayMs],
  ['h', hourMs],
] as const;

/** What agents read of each field. */
const words: SpecWords<undefined> = {
  cron: (cron) => cronWords(cron) ?? `cron "${cron}"`,
  times: (times) => `daily at ${times.join(', ')}`,
  everyMs: everyText,
  days: (days) => ` on ${days.map((day) => shortWeekdayNames[day]).join(', ')}`,
  window: ({ from, to }) => ` · between ${from}–${to}`,
  except: ({ length }) => length > 0 && ` · skips ${countOf(length, 'date')}`,
  maxRuns: (count) => ` · ${count} runs in total`,
  until: (until, { tz }) => ` · until ${isoInZone(until, tz)}`,
  catchUp: (mode) => mode !== 'once' && ` · if missed: ${mode}`,
  // Whoever lists a schedule names its next time.
  at: 'unsaid',
  tz: 'unsaid',
};

/** "daily at 09:00 on Mon, Fri · 5 runs in total". */
export function describeSchedule(spec: ScheduleSpec): string {
  return isOnceSpec(spec) ? `once ${isoInZone(spec.at, spec.tz)}` : specText(spec, words, undefined);
}

/** "2026-11-20T09:00+01:00". */
export function isoInZone(at: number, zone: string | undefined): string {
  const { date, minutes } = localParts(at, zone);
  const wall = `${date}T${hoursAndMinutes(minutes)}`;
  const offset = Date.parse(`${wall}Z`) / minuteMs - Math.floor(at / minuteMs);
  return offset === 0 ? `${wall}Z` : `${wall}${offset < 0 ? '-' : '+'}${hoursAndMinutes(Math.abs(offset))}`;
}

function everyText(ms: number): string {
  const [unit, length] = wholeUnits.find(([, unitMs]) => ms % unitMs === 0) ?? ['m', minuteMs];
  return `every ${Math.round(ms / length)}${unit}`;
}
