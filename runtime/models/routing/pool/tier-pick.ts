import type { ModelTier } from '../../../../common/models/model-tiers.ts';
import { modelTiers, tierIndex } from '../../../../common/models/model-tiers.ts';
import type { CostMode } from '../../../../common/settings/choices.ts';
import type { Entry } from './candidate-pool.ts';
import type { Scoring } from './ranking.ts';
import { firstChoice, topRanked } from './ranking.ts';

/** Strongest first. */
function tiersOf(entries: readonly Entry[]): ModelTier[] {
  return modelTiers.filter((tier) => entries.some(({ model }) => model.tier === tier)).reverse();
}

export function topTierOnly(entries: readonly Entry[]): Entry[] {
  const [top] = tiersOf(entries);
  return entries.filter(({ model }) => model.tier === top);
}

/** An agent that leads runs one step above the others, and economy one step below. */
export function targetTier(entries: readonly Entry[], leads: boolean, costMode: CostMode): ModelTier | undefined {
  const tiers = tiersOf(entries);
  const [top] = tiers;
  const strong = tiers.includes('strong') ? 'strong' : top;
  const below = tiers.find((tier) => tierIndex(tier) < tierIndex(strong)) ?? strong;
  return costMode === 'best' ? top : [top, strong, below][Number(!leads) + Number(costMode === 'economy')];
}

export function tierPick(
  entries: readonly Entry[],
  scoring: Scoring,
  leads: boolean,
): { entry: Entry; why: string } | undefined {
  const tier = targetTier(entries, leads, scoring.costMode);
  const ofTier = entries.filter(({ model }) => model.tier === tier);
  const isTop = !entries.some(({ model }) => model.tier !== tier && tierIndex(model.tier) > tierIndex(tier));
  const entry = isTop ? firstChoice(ofTier, { ...scoring, costMode: 'best' }) : topRanked(ofTier, scoring)[0];
  const choice = isTop ? 'first choice' : 'best value';
  return entry && { entry, why: `${leads ? 'leading' : 'executing'} runs on the ${tier} tier's ${choice}` };
}
