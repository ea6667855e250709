import { dayMs, minuteMs } from '../time/durations.ts';
import { localInstant, localParts } from '../time/local-time.ts';
import { isOnceSpec, type ScheduleSpec } from './schedule-spec.ts';

/**
 * The schedule for a person whose clocks show another zone from now on: what repeats keeps its time of day, and a single time
 * its moment. One that was set in any other zone stays as it is.
 */
export function intoZone(spec: ScheduleSpec, from: string, to: string): ScheduleSpec {
  if (spec.tz !== from) return spec;
  const moved = { ...spec, tz: to };
  if (isOnceSpec(spec)) return moved;
  // Hours pass alike everywhere: the start of an interval would only put it off.
  const isByTheClock = spec.everyMs === undefined || spec.everyMs % dayMs === 0;
  if (spec.at !== undefined && isByTheClock) moved.at = sameClockTime(spec.at, from, to);
  if (spec.until !== undefined) moved.until = sameClockTime(spec.until, from, to);
  return moved;
}

/** When the clocks of the one zone show what those of the other showed then. */
export function sameClockTime(at: number, from: string, to: string): number {
  const { date, minutes } = localParts(at, from);
  return localInstant(date, minutes, to) + (at - Math.floor(at / minuteMs) * minuteMs);
}
