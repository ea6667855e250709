import { isGiven, isPlainObject } from '../json.ts';
import { minuteMs } from '../time/durations.ts';
import { clockMinutes } from '../time/local-time.ts';
import { isValidZone } from '../time/zone.ts';
import { isCronExpression } from './cron.ts';
import { catchUpModes, lastInstant, type ScheduleSpec } from './schedule-spec.ts';

export const maxClockTimes = 24;

/** A schedule spec as it arrives from outside. */
export type UncheckedSpec = { [Field in keyof ScheduleSpec]?: unknown };

/** The first problem, in words for whoever wrote the rule. */
export function validateScheduleSpec(spec: UncheckedSpec, { minEveryMs = minuteMs } = {}): string | undefined {
  const repeats = [spec.cron, spec.everyMs, spec.times].filter((rule) => rule !== undefined).length;
  if (repeats === 0 && spec.at === undefined) return 'A schedule needs "at", "cron", "everyMs" or "times".';
  if (repeats > 1) return 'Use only one of "cron", "everyMs" and "times".';

  const checks: [field: keyof ScheduleSpec, fits: (value: unknown) => boolean, problem: string][] = [
    ['everyMs', (ms) => isBetween(ms, minEveryMs, Number.MAX_VALUE), `"everyMs" must be at least ${minEveryMs} ms.`],
    ['cron', isCronExpression, 'Invalid cron expression.'],
    ['times', isClockTimeList, `"times" must list 1 to ${maxClockTimes} different HH:MM times.`],
    ['tz', (zone) => typeof zone === 'string' && isValidZone(zone), 'Unknown time zone.'],
    ['window', isWindow, 'Window times must be HH:MM.'],
    ['except', (dates) => Array.isArray(dates) && dates.every(isDate), 'Excluded dates must be YYYY-MM-DD.'],
    ['days', isWeekdayList, '"days" must list weekdays from 0 (Sunday) to 6 (Saturday).'],
    ['at', isInstant, '"at" must be a time in epoch milliseconds.'],
    ['until', isInstant, '"until" must be a time in epoch milliseconds.'],
    ['maxRuns', Number.isInteger, '"maxRuns" must be a whole number.'],
    ['catchUp', (mode) => catchUpModes.some((known) => known === mode), '"catchUp" must be "once", "all" or "skip".'],
  ];
  return checks.find(([field, fits]) => spec[field] !== undefined && !fits(spec[field]))?.[2];
}

const specFields = ['at', 'everyMs', 'times', 'cron', 'days', 'window', 'except', 'maxRuns', 'until', 'catchUp', 'tz'];

/** The checked rule, or its problem. A null counts as not given, and what a rule does not know is dropped. */
export function readScheduleSpec(given: UncheckedSpec): ScheduleSpec | string {
  const known = Object.entries(given).filter(([field, value]) => specFields.includes(field) && isGiven(value));
  const spec = Object.fromEntries(known);
  if (isPlainObject(spec.window)) spec.window = { from: spec.window.from, to: spec.window.to };
  return validateScheduleSpec(spec) ?? (spec as ScheduleSpec);
}

function isBetween(value: unknown, least: number, greatest: number): boolean {
  return typeof value === 'number' && value >= least && value <= greatest;
}

function isInstant(value: unknown): boolean {
  return isBetween(value, 0, lastInstant);
}

function isClockTime(value: unknown): boolean {
  return clockMinutes(value) !== undefined;
}

function isClockTimeList(times: unknown): boolean {
  if (!Array.isArray(times) || !isBetween(times.length, 1, maxClockTimes)) return false;
  return times.every(isClockTime) && new Set(times).size === times.length;
}

function isWindow(window: unknown): boolean {
  return isPlainObject(window) && isClockTime(window.from) && isClockTime(window.to);
}

function isDate(value: unknown): boolean {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
}

function isWeekdayList(days: unknown): boolean {
  return Array.isArray(days) && days.length > 0 && days.every((day) => Number.isInteger(day) && isBetween(day, 0, 6));
}
