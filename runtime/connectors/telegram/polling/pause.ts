import { setTimeout as sleep } from 'node:timers/promises';

/** Ends early, and without a failure, when the signal fires. */
export type Pause = (ms: number, signal: AbortSignal) => Promise<void>;

/** A longer timer would fire at once. */
const longestTimerMs = 2 ** 31 - 1;

export const pause: Pause = (ms, signal) =>
  sleep(Math.min(ms, longestTimerMs), undefined, { signal, ref: false }).catch(() => {});
