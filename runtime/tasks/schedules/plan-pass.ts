import type { Schedule } from '../../../common/records/schedule.ts';
import { fireTimes, nextFire } from '../../../common/schedules/next-fire.ts';
import { type CatchUp, runsLeft, type ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';

export interface CatchUpLimits {
  /** How late a schedule that skips missed times may still run. */
  graceMs: number;
  /** The most planned times replayed at once. */
  maxCatchUp: number;
}

/** What one pass does with a due schedule. */
export interface PassPlan {
  /** The planned times to carry out, in order. */
  times: number[];
  /** The first planned time that is let go. */
  missed?: { plannedAt: number; reason: string };
  /** Absent when the schedule ends. */
  nextAt?: number;
}

const missedReasons: Record<CatchUp, string> = {
  all: 'Catch-up limit reached',
  skip: 'Missed runs are not replayed',
  once: 'Only one missed run is replayed',
};

/** The next planned time that was not carried out yet. */
export function nextNotRun(
  spec: ScheduleSpec,
  after: number,
  hasRun: (plannedAt: number) => boolean,
): number | undefined {
  const next = nextFire(spec, after);
  return next !== undefined && hasRun(next) ? nextNotRun(spec, next, hasRun) : next;
}

/** `hasRun`: the clock may have been ahead, and some of the times to come carried out already. */
export function planPass(
  { spec, runs, payload }: Pick<Schedule, 'spec' | 'runs' | 'payload'>,
  planned: number,
  now: number,
  limits: CatchUpLimits,
  hasRun: (plannedAt: number) => boolean,
): PassPlan {
  const { catchUp = 'once' } = spec;
  const left = runsLeft(spec, runs);
  const tooLate = catchUp === 'skip' && now - Math.max(planned, payload.openUntil ?? 0) > limits.graceMs;
  const replayed = catchUp === 'all' ? fireTimes(spec, planned, now, limits.maxCatchUp - 1) : [];
  const times = tooLate ? [] : [planned, ...replayed.filter((at) => !hasRun(at))].slice(0, left);
  if (times.length === left && !tooLate) return { times };

  const nextAt = left > 0 ? nextNotRun(spec, now, hasRun) : undefined;
  const last = times.at(-1);
  if (last === undefined) return { times, nextAt, missed: { plannedAt: planned, reason: 'Too late to catch up' } };
  const [letGo] = last < now ? fireTimes(spec, last, now, 1) : [];
  if (letGo === undefined) return { times, nextAt };
  return { times, nextAt, missed: { plannedAt: letGo, reason: missedReasons[catchUp] } };
}
