import type { ModelTier } from '../../../../common/models/model-tiers.ts';
import type { WorkCategory } from '../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { categoryStrength, relativeCost } from '../../../../common/records/catalog-model.ts';
import type { CostMode } from '../../../../common/settings/choices.ts';
import type { AccountTerms } from './account-terms.ts';
import type { Entry } from './candidate-pool.ts';

/** What scores depend on besides the entry. */
export interface Scoring {
  category: WorkCategory;
  costMode: CostMode;
  prefer: readonly string[];
}

const preferredBonus = 0.25;
const costModeTerms: Record<CostMode, { costWeight: number; tierBonus: Record<ModelTier, number> }> = {
  economy: { costWeight: 0.8, tierBonus: { local: 0.15, small: 0.3, strong: 0, frontier: -0.3 } },
  balanced: { costWeight: 0.35, tierBonus: { local: -0.15, small: -0.05, strong: 0.1, frontier: 0.1 } },
  best: { costWeight: 0.1, tierBonus: { local: -0.4, small: -0.3, strong: 0, frontier: 0.3 } },
};

/** All that a score needs of an entry. */
type Scored = { model: CatalogModel; payer: AccountTerms };

export function entryCost({ model, payer }: Scored): number {
  return relativeCost(model) * payer.costFactor;
}

export function routeScore(entry: Scored, { category, costMode, prefer }: Scoring): number {
  const { model, payer } = entry;
  const { costWeight, tierBonus } = costModeTerms[costMode];
  const preferred = prefer.includes(model.id) ? preferredBonus : 0;
  return (
    categoryStrength(model, category) + tierBonus[model.tier] - costWeight * entryCost(entry) + preferred + payer.bonus
  );
}

/** The best few, best first; of equals, the lower id. A route never needs the order of the rest. */
export function topRanked(entries: readonly Entry[], scoring: Scoring, count = 1): Entry[] {
  const top: { entry: Entry; score: number }[] = [];
  for (const entry of entries) {
    const score = routeScore(entry, scoring);
    let place = top.length;
    for (let above = top[place - 1]; above; above = place > 0 ? top[place - 1] : undefined) {
      if (score < above.score || (score === above.score && entry.model.id > above.entry.model.id)) break;
      place--;
    }
    if (place === count) continue;
    top.splice(place, 0, { entry, score });
    if (top.length > count) top.pop();
  }
  return top.map(({ entry }) => entry);
}

/** Among the strongest models smarts count too, and the list price whatever the account. */
export function firstChoice(entries: readonly Entry[], scoring: Scoring): Entry | undefined {
  let highest = Number.NEGATIVE_INFINITY;
  let best: Entry[] = [];
  for (const entry of entries) {
    const value = routeScore(entry, scoring) + 0.01 * (entry.model.smarts ?? 70) - 0.5 * relativeCost(entry.model);
    if (value > highest) [highest, best] = [value, []];
    if (value === highest) best.push(entry);
  }
  return topRanked(best, scoring)[0];
}
