import { maxPreviewTimes, nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import type { ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';

/** The least time between two of the next times at which a schedule comes; without end when it comes once. */
export function shortestGap(spec: ScheduleSpec, now: number): number {
  const times = nextFireTimes(spec, now, { count: maxPreviewTimes });
  return Math.min(...times.map((time, at) => (times[at + 1] ?? Infinity) - time), Infinity);
}
