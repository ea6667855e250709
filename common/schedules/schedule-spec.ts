import { laterBy } from '../time/local-time.ts';
import type { TimeWindow } from '../time/time-window.ts';

/** What happens to the times missed while the PC was off: the first of them runs, all run, or none. */
export const catchUpModes = ['once', 'all', 'skip'] as const;
export type CatchUp = (typeof catchUpModes)[number];

/**
 * When a schedule fires. At most one of `repeatRules`; with none of them it fires once, at `at`.
 * A new field says in `schedule-fields.ts` what it does. PCs of the company with an older version go on without it.
 */
export interface ScheduleSpec {
  /** For a repeating schedule the start: no fire before it. */
  at?: number;
  everyMs?: number;
  /** "HH:MM" of every day. */
  times?: string[];
  cron?: string;
  /** 0 is Sunday. */
  days?: number[];
  window?: TimeWindow;
  /** Local dates, "YYYY-MM-DD". */
  except?: string[];
  maxRuns?: number;
  until?: number;
  catchUp?: CatchUp;
  /** The zone of clock times, days, window and dates; absent means the system's. */
  tz?: string;
}

export const repeatRules = ['cron', 'everyMs', 'times'] as const satisfies (keyof ScheduleSpec)[];

/** Nothing fires later: dates are written with four digits for the year. */
export const lastInstant = Date.UTC(9999, 11, 28);

/** A time of this century or the next ones that somebody gave in seconds. */
export function isInSeconds(at: number): boolean {
  return at >= 1e9 && at < 1e11;
}

export function isRepeatSpec(spec: ScheduleSpec): boolean {
  return repeatRules.some((rule) => spec[rule] !== undefined);
}

export function isOnceSpec(spec: ScheduleSpec): spec is ScheduleSpec & { at: number } {
  return spec.at !== undefined && !isRepeatSpec(spec);
}

/** An interval without a start counts from `anchor`. */
export function anchorRepeat(spec: ScheduleSpec, anchor: number): ScheduleSpec {
  return spec.everyMs !== undefined && spec.at === undefined ? { ...spec, at: anchor } : spec;
}

/** A new interval without a start first fires one interval from now. */
export function anchorEvery(spec: ScheduleSpec, now: number): ScheduleSpec {
  return anchorRepeat(spec, laterBy(now, spec.everyMs ?? 0, spec.tz));
}

/** Infinite without `maxRuns`. */
export function runsLeft(spec: ScheduleSpec, runsMade: number): number {
  return Math.max(0, (spec.maxRuns ?? Number.POSITIVE_INFINITY) - runsMade);
}

/** What each field adds to a sentence about the schedule, in the sentence's order. `'unsaid'` is said aloud, too. */
export type SpecWords<Context> = {
  [Field in keyof ScheduleSpec]-?:
    | 'unsaid'
    | ((value: NonNullable<ScheduleSpec[Field]>, spec: ScheduleSpec, context: Context) => string | false);
};

export function specText<Context>(spec: ScheduleSpec, words: SpecWords<Context>, context: Context): string {
  const texts = Object.entries(words).map(([field, say]) => {
    const value = spec[field as keyof ScheduleSpec];
    return value !== undefined && say !== 'unsaid' && say(value as never, spec, context);
  });
  return texts.filter(Boolean).join('');
}
