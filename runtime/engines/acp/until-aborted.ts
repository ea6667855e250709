import { raceAbort } from '../../../common/race-abort.ts';

/** What the work gives, or nothing once the signal fires. The work itself goes on. */
export async function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T | undefined> {
  return raceAbort(signal, work).catch((error) => {
    if (signal.aborted) return undefined;
    throw error;
  });
}
