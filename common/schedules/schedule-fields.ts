import { isGiven, isPlainObject } from '../json.ts';
import { dayMs, minuteMs } from '../time/durations.ts';
import { clockMinutes, localInstant, localParts } from '../time/local-time.ts';
import { inTimeWindow } from '../time/time-window.ts';
import { isValidZone } from '../time/zone.ts';
import { isCronExpression } from './cron.ts';
import { catchUpModes, isOnceSpec, lastInstant, repeatRules, type ScheduleSpec } from './schedule-spec.ts';

export const maxClockTimes = 24;

/** What a field of a schedule does. Its words stand in `schedule-for-agents.ts`, and on the page for people. */
interface SpecField<Value> {
  /** What may be given, and what whoever gives something else is told. */
  fits(value: unknown, minEveryMs: number): boolean;
  problem: string;
  /** Of a time that the rule gives: whether it is left out, alone or with its day. */
  leavesOut(value: Value, at: number, zone: string | undefined): 'time' | 'day' | undefined;
  /** The value for a person whose clocks show another zone from now on; `move` gives the same time of day there. */
  moved(value: Value, move: (at: number) => number, spec: ScheduleSpec): Value;
}

const nothing = () => undefined;
const same = <Value>(value: Value) => value;
const isInstant = (value: unknown) => isBetween(value, 0, lastInstant);

export const specFields: { [Field in keyof ScheduleSpec]-?: SpecField<NonNullable<ScheduleSpec[Field]>> } = {
  everyMs: {
    fits: (ms, minEveryMs) => isBetween(ms, minEveryMs, Number.MAX_VALUE),
    problem: `"everyMs" must be at least ${minuteMs} ms.`,
    leavesOut: nothing,
    moved: same,
  },
  cron: { fits: isCronExpression, problem: 'Invalid cron expression.', leavesOut: nothing, moved: same },
  times: {
    fits: isClockTimeList,
    problem: `"times" must list 1 to ${maxClockTimes} different HH:MM times.`,
    leavesOut: nothing,
    moved: same,
  },
  tz: {
    fits: (zone) => typeof zone === 'string' && isValidZone(zone),
    problem: 'Unknown time zone.',
    leavesOut: nothing,
    moved: same,
  },
  window: {
    fits: (window) => isPlainObject(window) && isClockTime(window.from) && isClockTime(window.to),
    problem: 'Window times must be HH:MM.',
    leavesOut: (window, at, zone) => (inTimeWindow(at, zone, window) ? undefined : 'time'),
    moved: same,
  },
  except: {
    fits: (dates) => Array.isArray(dates) && dates.every(isDate),
    problem: 'Excluded dates must be YYYY-MM-DD.',
    leavesOut: (dates, at, zone) => (dates.includes(localParts(at, zone).date) ? 'day' : undefined),
    moved: same,
  },
  days: {
    fits: isWeekdayList,
    problem: '"days" must list weekdays from 0 (Sunday) to 6 (Saturday).',
    leavesOut: (days, at, zone) => (days.includes(localParts(at, zone).weekday) ? undefined : 'day'),
    moved: same,
  },
  at: {
    fits: isInstant,
    problem: '"at" must be a time in epoch milliseconds.',
    leavesOut: nothing,
    // Hours pass alike everywhere: the start of an interval would only put it off.
    moved: (at, move, { everyMs = dayMs }) => (everyMs % dayMs === 0 ? move(at) : at),
  },
  until: {
    fits: isInstant,
    problem: '"until" must be a time in epoch milliseconds.',
    leavesOut: nothing,
    moved: (until, move) => move(until),
  },
  maxRuns: {
    fits: Number.isInteger,
    problem: '"maxRuns" must be a whole number.',
    leavesOut: nothing,
    moved: same,
  },
  catchUp: {
    fits: (mode) => catchUpModes.some((known) => known === mode),
    problem: '"catchUp" must be "once", "all" or "skip".',
    leavesOut: nothing,
    moved: same,
  },
};

/** A schedule spec as it arrives from outside. */
export type UncheckedSpec = { [Field in keyof ScheduleSpec]?: unknown };

/** The checked rule, or its problem. A null counts as not given, and what a rule does not know is dropped. */
export function readScheduleSpec(given: UncheckedSpec): ScheduleSpec | string {
  const known = Object.entries(given).filter(([name, value]) => Object.hasOwn(specFields, name) && isGiven(value));
  const spec = Object.fromEntries(known);
  if (isPlainObject(spec.window)) spec.window = { from: spec.window.from, to: spec.window.to };
  return validateScheduleSpec(spec) ?? (spec as ScheduleSpec);
}

/** The first problem, in words for whoever wrote the rule. */
export function validateScheduleSpec(spec: UncheckedSpec, { minEveryMs = minuteMs } = {}): string | undefined {
  const repeats = repeatRules.filter((rule) => spec[rule] !== undefined).length;
  if (repeats === 0 && spec.at === undefined) return 'A schedule needs "at", "cron", "everyMs" or "times".';
  if (repeats > 1) return 'Use only one of "cron", "everyMs" and "times".';
  const wrong = Object.entries(specFields).find(([name, { fits }]) => {
    const value = spec[name as keyof ScheduleSpec];
    return value !== undefined && !fits(value, minEveryMs);
  });
  return wrong?.[1].problem;
}

/** What a time that the rule gives is left out for. */
export function leftOut(spec: ScheduleSpec, at: number): 'time' | 'day' | undefined {
  const reasons = fieldsOf(spec).map(({ field, value }) => field.leavesOut(value, at, spec.tz));
  return reasons.includes('day') ? 'day' : reasons.find(Boolean);
}

/**
 * The schedule for a person whose clocks show another zone from now on: what repeats keeps its time of day, and a single time
 * its moment. One that was set in any other zone stays as it is.
 */
export function intoZone(spec: ScheduleSpec, from: string, to: string): ScheduleSpec {
  if (spec.tz !== from) return spec;
  if (isOnceSpec(spec)) return { ...spec, tz: to };
  const move = (at: number) => sameClockTime(at, from, to);
  const moved = fieldsOf(spec).map(({ name, field, value }) => [name, field.moved(value, move, spec)]);
  return { ...spec, ...Object.fromEntries(moved), tz: to };
}

/** When the clocks of the one zone show what those of the other showed then. */
export function sameClockTime(at: number, from: string, to: string): number {
  const { date, minutes } = localParts(at, from);
  return localInstant(date, minutes, to) + (at - Math.floor(at / minuteMs) * minuteMs);
}

/** Those that are given, in the table's order. */
function fieldsOf(spec: ScheduleSpec): { name: string; field: SpecField<unknown>; value: unknown }[] {
  return Object.entries(specFields).flatMap(([name, field]) => {
    const value = spec[name as keyof ScheduleSpec];
    return isGiven(value) ? { name, field, value } : [];
  });
}

function isBetween(value: unknown, least: number, greatest: number): boolean {
  return typeof value === 'number' && value >= least && value <= greatest;
}

function isClockTime(value: unknown): boolean {
  return clockMinutes(value) !== undefined;
}

function isClockTimeList(times: unknown): boolean {
  if (!Array.isArray(times) || !isBetween(times.length, 1, maxClockTimes)) return false;
  return times.every(isClockTime) && new Set(times).size === times.length;
}

function isDate(value: unknown): boolean {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
}

function isWeekdayList(days: unknown): boolean {
  return Array.isArray(days) && days.length > 0 && days.every((day) => Number.isInteger(day) && isBetween(day, 0, 6));
}
