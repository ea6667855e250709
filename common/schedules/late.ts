import { minuteMs } from '../time/durations.ts';

/** Whether what was planned for a time went out so long after it that the time must be said. */
export function isLate(plannedAt: number, at: number): boolean {
  return at - plannedAt >= 5 * minuteMs;
}
