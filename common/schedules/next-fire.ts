import { dayMs } from '../time/durations.ts';
import { addDays, clockMinutes, laterBy, localDate, localInstant } from '../time/local-time.ts';
import { nextCronTime } from './cron.ts';
import { leftOut, validateScheduleSpec } from './schedule-fields.ts';
import { anchorRepeat, isOnceSpec, lastInstant, repeatRules, type ScheduleSpec } from './schedule-spec.ts';

/** Ends the search of a rule whose window and days never let a time through. */
const maxCandidates = 5000;
const clockTimeDaysAhead = 3;

/** The next fire time strictly after `after`. Throws only for a cron expression that cannot be evaluated. */
export function nextFire(given: ScheduleSpec, after: number): number | undefined {
  const spec = anchorRepeat(given, after);
  let point = after;
  for (let tried = 0; tried < maxCandidates; tried++) {
    const candidate = nextCandidate(spec, point);
    if (candidate === undefined || candidate > (spec.until ?? lastInstant)) return undefined;
    const blocked = leftOut(spec, candidate);
    if (!blocked) return candidate;
    point = blocked === 'day' ? Math.max(candidate, endOfDay(candidate, spec.tz)) : candidate;
  }
  return undefined;
}

/** The fire times after `from`, up to and including `to`. */
export function fireTimes(spec: ScheduleSpec, from: number, to: number, most = 100): number[] {
  const times: number[] = [];
  while (times.length < most) {
    const next = nextFire(spec, times.at(-1) ?? from);
    if (next === undefined || next > to) break;
    times.push(next);
  }
  return times;
}

/** The first planned time of a new or resumed schedule: a single time that has passed is still owed. */
export function firstFire(spec: ScheduleSpec, now: number): number | undefined {
  if (!isOnceSpec(spec) || spec.at > now) return nextFire(spec, now);
  return spec.at > (spec.until ?? lastInstant) ? undefined : Math.ceil(spec.at);
}

/**
 * When a to-do comes again: done early it moves past its own time, done late past now. It always does: a rule without a further
 * time, as one that has ended, gives the next day.
 */
export function nextTodoRepeat(spec: ScheduleSpec, at: number | undefined, now: number): number {
  // The rule comes out of a widget, where nobody has checked it.
  const next = validateScheduleSpec(spec) ? undefined : nextFire(spec, Math.max(at ?? now, now));
  return next ?? now + dayMs;
}

/** The last millisecond of the local day. */
export function endOfDay(at: number, zone: string | undefined): number {
  return localInstant(addDays(localDate(at, zone), 1), 0, zone) - 1;
}

/** The first time after `after` that the rule names, limits aside. Planned times are stored as whole milliseconds. */
function nextCandidate(spec: ScheduleSpec, after: number): number | undefined {
  const rule = repeatRules.find((name) => spec[name] !== undefined);
  if (rule) return nextOf[rule](spec[rule] as never, spec, after);
  return spec.at !== undefined && spec.at > after ? Math.ceil(spec.at) : undefined;
}

const nextOf: {
  [Rule in (typeof repeatRules)[number]]: (
    rule: NonNullable<ScheduleSpec[Rule]>,
    spec: ScheduleSpec,
    after: number,
  ) => number | undefined;
} = {
  cron: (cron, { at = 0, tz }, after) => nextCronTime(cron, tz, Math.max(at - 1, after)),
  times: (times, { at = 0, tz }, after) => nextClockTime(times, tz, Math.max(at - 1, after)),
  everyMs: (ms, { at, tz }, after) =>
    at === undefined ? undefined : Math.ceil(at > after ? at : nextOfInterval(at, ms, tz, after)),
};

function nextOfInterval(at: number, everyMs: number, zone: string | undefined, after: number): number {
  const passed = Math.floor((after - at) / everyMs);
  // Where clocks have changed since, the one before or after may be it.
  const near = [passed, passed + 1, passed + 2].map((count) => laterBy(at, everyMs, zone, count));
  return near.find((next) => next > after) ?? Number.POSITIVE_INFINITY;
}

function nextClockTime(times: string[], zone: string | undefined, after: number): number | undefined {
  const today = localDate(after, zone);
  const minutesOfDay = times.flatMap((time) => clockMinutes(time) ?? []);
  for (let ahead = 0; ahead < clockTimeDaysAhead; ahead++) {
    const date = addDays(today, ahead);
    const later = minutesOfDay.map((minutes) => localInstant(date, minutes, zone)).filter((at) => at > after);
    if (later.length > 0) return Math.min(...later);
  }
  return undefined;
}
