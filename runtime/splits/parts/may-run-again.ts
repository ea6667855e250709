import type { Run } from '../../../common/records/run.ts';
import type { SplitPart } from '../../../common/records/split.ts';
import type { PartRunEnd } from '../../../common/records/split-facts.ts';
import { splitLimits } from '../split-limits.ts';
import { waitsForAccount } from './part-texts.ts';

/** A part that is cut off by the end of the app each time it runs may be what ends the app. */
const maxCutsInARow = 8;

export function isCutAgainAndAgain(runs: readonly Run[]): boolean {
  const latest = runs.slice(-maxCutsInARow);
  return latest.length === maxCutsInARow && latest.every(({ status }) => status === 'interrupted');
}

/** How a part whose run has ended goes back into the queue, if it does. */
export function mayRunAgain(
  { attempts }: Pick<SplitPart, 'attempts'>,
  { status, retryable, requeue, wait, error }: PartRunEnd,
): Pick<SplitPart, 'attempts' | 'error'> | undefined {
  if (status !== 'failed' || !retryable) return undefined;
  const uncounted = Math.max(0, attempts - 1);
  if (requeue) {
    return { attempts: uncounted, error: error ?? 'It did not run to the end; it runs again.' };
  }
  if (wait) {
    return { attempts: uncounted, error: error?.includes('paid_fallback_off') ? error : waitsForAccount };
  }
  if (attempts >= splitLimits.attempts) return undefined;
  return { attempts, error: error ?? 'The attempt failed; the part runs once more.' };
}
