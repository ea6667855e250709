import { isPaidAccount } from '../../../../common/models/accounts/billing-class.ts';
import type { Entry } from '../pool/candidate-pool.ts';
import type { Scoring } from '../pool/ranking.ts';
import { topRanked } from '../pool/ranking.ts';
import { headroomOf, leastHeadroomPercent } from './helper-default.ts';

export function isFastEnough(medianMs: number | undefined): boolean {
  return medianMs !== undefined && medianMs < 5000;
}

export function medianText(medianMs: number): string {
  return `median ${(medianMs / 1000).toFixed(1)} s`;
}

/** The best entry that is known to be fast, unless it would cost what the best does not. `median` only for another than the best. */
export function fastHelperChoice(
  entries: readonly Entry[],
  scoring: Scoring,
  medians: ReadonlyMap<string, number>,
  now: number,
): { entry: Entry; median?: number } | undefined {
  const [top] = topRanked(entries, scoring);
  if (!top) return undefined;
  const fast = entries.filter(
    ({ model, payer: { account } }) =>
      isFastEnough(medians.get(model.id)) &&
      headroomOf(account, now, model.model) >= leastHeadroomPercent &&
      (!isPaidAccount(account) || isPaidAccount(top.payer.account)),
  );
  const [entry = top] = topRanked(fast, scoring);
  return entry === top ? { entry } : { entry, median: medians.get(entry.model.id) };
}
