import { unrefTimers } from '../../../common/time/timers.ts';

/** The work's outcome; but once the signal has fired, the work has `graceMs` left before `error` takes its place. */
export function endAfterStop<T>(
  work: Promise<T>,
  signal: AbortSignal | undefined,
  graceMs: number,
  error: () => unknown,
): Promise<T> {
  return new Promise((resolve, reject) => {
    let timer: unknown;
    const startGrace = () => {
      timer = unrefTimers.set(() => reject(error()), graceMs);
    };
    if (signal?.aborted) startGrace();
    else signal?.addEventListener('abort', startGrace);
    work.then(resolve, reject).finally(() => {
      unrefTimers.clear(timer);
      signal?.removeEventListener('abort', startGrace);
    });
  });
}
