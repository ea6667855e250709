import { minuteMs, secondMs } from '../../common/time/durations.ts';

/** Enough for so many random runs on a busy machine. One that stands still fails by its name, before the whole run is ended. */
export function timeForRuns(count: number): number {
  return 4 * minuteMs + count * 10 * secondMs;
}
