import { clamp } from '../clamp.ts';
import { minuteMs } from './durations.ts';

/** A timer for longer would fire at once. */
export const longestTimerMs = 2 ** 31 - 1;

/**
 * For a timer to a time of the clock. Timers count time awake, and nobody tells when the clock is set: it fires each minute, and
 * whoever takes it looks what is due and sets it anew.
 */
export function timerDelay(at: number, now: number): number {
  return clamp(at - now, 0, minuteMs);
}

/** A pair of timer calls, so that a test can hand in its own. */
export interface Timers {
  set(callback: () => void, ms: number): unknown;
  /** Does nothing for a missing timer. */
  clear(timer: unknown): void;
}

/** A pending timer of these does not keep the process alive. */
export const unrefTimers: Timers = {
  set(callback, ms) {
    const timer = setTimeout(callback, ms);
    (timer as { unref?(): void }).unref?.();
    return timer;
  },
  clear: (timer) => clearTimeout(timer as number | undefined),
};
