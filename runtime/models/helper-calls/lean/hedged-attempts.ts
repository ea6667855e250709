import { raceAbort } from '../../../../common/race-abort.ts';

/** Starts the work a second time when it has not answered after `hedgeMs`. The first answer ends the other attempt. */
export async function hedgedAttempts<T>(
  work: (signal: AbortSignal) => Promise<T>,
  hedgeMs: number,
  signal: AbortSignal,
): Promise<T> {
  const over = new AbortController();
  const joined = AbortSignal.any([signal, over.signal]);
  let hedge: NodeJS.Timeout | undefined;
  const firstAnswer = new Promise<T>((resolve, reject) => {
    const errors: unknown[] = [];
    let started = 0;
    const start = () => {
      started++;
      work(joined).then(resolve, (error) => {
        if (errors.push(error) === started) reject(errors[0]);
      });
    };
    hedge = setTimeout(start, hedgeMs).unref();
    start();
  });
  try {
    return await raceAbort(signal, firstAnswer);
  } finally {
    clearTimeout(hedge);
    over.abort();
  }
}
