import type { SplitPart } from '../../../common/records/split.ts';
import type { PartRunEnd } from '../split-facts.ts';
import { splitLimits } from '../split-limits.ts';
import { waitsForAccount } from './part-texts.ts';

/** Attempts that do not count are free of the limit above, and need one of their own. */
export const maxRuns = { cutOff: splitLimits.attempts + 3, held: 20 };

/** How a part whose run has ended goes back into the queue, if it does. `runs`: how many it has had. */
export function mayRunAgain(
  { attempts }: Pick<SplitPart, 'attempts'>,
  { status, retryable, requeue, wait, error }: PartRunEnd,
  runs: number,
): Pick<SplitPart, 'attempts' | 'error'> | undefined {
  if (status !== 'failed' || !retryable) return undefined;
  const uncounted = Math.max(0, attempts - 1);
  if (requeue && runs <= maxRuns.cutOff) {
    return { attempts: uncounted, error: error ?? 'It did not run to the end; it runs again.' };
  }
  if (wait && runs <= maxRuns.held) {
    return { attempts: uncounted, error: error?.includes('paid_fallback_off') ? error : waitsForAccount };
  }
  if (attempts >= splitLimits.attempts) return undefined;
  return { attempts, error: error ?? 'The attempt failed; the part runs once more.' };
}
