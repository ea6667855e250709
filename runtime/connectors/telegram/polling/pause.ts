import { setTimeout as sleep } from 'node:timers/promises';
import { longestTimerMs } from '../../../../common/time/timers.ts';

/** Ends early, and without a failure, when the signal fires. */
export type Pause = (ms: number, signal: AbortSignal) => Promise<void>;

export const pause: Pause = (ms, signal) =>
  sleep(Math.min(ms, longestTimerMs), undefined, { signal, ref: false }).catch(() => {});
