import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';

export const icsLimits = {
  /** Of a calendar link's body. */
  bytes: 5_000_000,
  timeoutMs: 20 * secondMs,
  /** That one text gives; the earliest stay. */
  occurrences: 5000,
  /** That one event excludes or adds by name. */
  listedDates: 10_000,
} as const;

const maxRuleDates = 500_000;

/** Shared by the rules that one read of a calendar follows, so that no feed keeps the runtime busy for hours. */
export class RuleBudget {
  #left = maxRuleDates;

  spend(dates: number): void {
    this.#left -= dates;
    if (this.#left < 0) throw new OstrelError('bad_request', 'The calendar repeats more often than Tamsel can read.');
  }
}
